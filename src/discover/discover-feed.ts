/*
 * Holds the posts of the feed and decides which of them are shown and as what. discoverPosts reads
 * them, feedChoice keeps the chosen channel and keyword, and shownPosts puts the two together at
 * drawing time, so a change of choice needs a redraw but no request. cardOf also steers the
 * filtering, not just the look.
 */
import type { DiscoverPost } from "../../contract/discover";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { blockedTaskIds } from "../tasks/task-marks";
import { readTasks, taskById } from "../tasks/tasks";
import { isFollowed } from "./follows";

export const channels = ["推荐", "关注", "攻略", "公告"] as const;
export type Channel = (typeof channels)[number];

/** What the reader has chosen in the feed. It lasts as long as the page. */
export const feedChoice = { channel: "推荐" as Channel, keyword: "" };

/**
 * Matches any type with "guide" somewhere in it, not just that word alone.
 */
export const isGuide = ({ type }: DiscoverPost) => type.includes("guide");

/** How a post is drawn: the first that applies. */
export function cardOf(post: DiscoverPost): "article" | "publisher" | "task" | "guide" | "notice" {
  if (post.payload?.presentation === "article") return "article";
  if (post.author) return "publisher";
  // A post whose task is not known here falls through and is drawn as a guide or notice.
  if (post.taskId && taskById(post.taskId)) return "task";
  return isGuide(post) ? "guide" : "notice";
}

/**
 * The keyword must already be in lower case, as searchText is. Blocking a task hides only the
 * posts drawn as a card for it.
 */
export function shownPosts(): DiscoverPost[] {
  const { channel, keyword } = feedChoice;
  const blocked = blockedTaskIds();
  return discoverPosts.value.filter(
    (post) =>
      isInChannel(post, channel) &&
      (!keyword || searchText(post).includes(keyword)) &&
      !(cardOf(post) === "task" && post.taskId && blocked.has(post.taskId)),
  );
}

function isInChannel(post: DiscoverPost, channel: Channel): boolean {
  if (channel === "关注") {
    return cardOf(post) === "publisher" && post.author !== undefined && isFollowed(post.author.id);
  }
  const named = post.payload?.channels;
  // Channels named by the post override the rules below: one that names only 攻略 is absent from 推荐.
  // An empty list counts as none.
  if (named?.length) return named.includes(channel);
  if (channel === "推荐") return true;
  if (post.author) return false;
  // A post that cardOf draws as a task or an article is no notice, so without named channels it is
  // missing from 公告.
  return channel === "攻略" ? isGuide(post) : cardOf(post) === "notice";
}

function searchText(post: DiscoverPost): string {
  const texts = [
    post.author?.displayName ?? "榕帆集平台",
    post.title,
    post.content,
    post.payload?.coverTitle,
    // The topics that readers choose from are tags.
    post.payload?.tag,
  ];
  // join writes a missing text as nothing, so the word "undefined" can't be found by a search.
  return texts.join(" ").toLowerCase();
}

export const discoverPosts = remote(async () => {
  const feed = api("GET /discover/posts", { query: { limit: 100 } });
  return (await readTasks(feed, ({ tasks }) => tasks)).items;
}, []);
