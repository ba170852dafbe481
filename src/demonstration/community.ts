import type { UserRef } from "../../contract/common";
import type { ListContent } from "../../contract/content";
import type { DiscoverPost, LikePost, ListPosts, ReadPost } from "../../contract/discover";
import type { Reply } from "../../contract/endpoint";
import type { ReadHomeConfig } from "../../contract/home";
import type { Follow, ListFollowing, ReadStore } from "../../contract/stores";
import type {
  AddFavorite,
  BlockTask,
  ListFavorites,
  ListTaskBlocks,
  ListTaskViews,
  RecordTaskView,
  ServerTask,
  TaskView,
} from "../../contract/tasks";
import { firstAnnouncements, firstHomeConfiguration } from "../../rules/home";
import { reputationScore } from "../../rules/reputation";
import { announcements } from "../../server/starting-data/announcements";
import { articles } from "../../server/starting-data/discover";
import { publisherAnnouncements } from "../../server/starting-data/publisher-announcements";
import { publishedRules } from "../../server/starting-data/rules";
import { type Asked, newId, refusal } from "../backend/demonstration";
import { readStoredJson, store } from "../common/storage";
import { getApplicationRatings } from "../tasks/ratings";
import { accountRecord, sampleUser } from "./account";
import { demonstrationTasks, publishers } from "./sample-tasks";
import { taskOf, tasksNow } from "./tasks";

/** What the platform and others show, and what the user marks of it, without a server. */
export const communityAnswers = {
  "GET /ui/home-config": (): Reply<typeof ReadHomeConfig> => ({
    config: {
      ...firstHomeConfiguration,
      announcementEntry: { enabled: true, items: firstAnnouncements },
    },
  }),
  "GET /content": ({ query }: Asked): Reply<typeof ListContent> => ({
    items: [...publisherAnnouncements, ...announcements, ...publishedRules]
      .filter(({ type }) => type === query.get("type"))
      .filter(({ slug }) => slug === (query.get("slug") ?? slug))
      .filter(
        ({ audience = "all" }) => audience === "all" || audience === (query.get("audience") ?? audience),
      )
      .map(({ audience = "all", summary = "", publishedAt, ...text }) => ({
        ...text,
        id: newId<"content">(),
        audience,
        summary,
        publishedAt: publishedAt.toISOString(),
      })),
    nextBefore: null,
  }),

  "GET /users/:id/store": readStore,
  "GET /users/:id/following": ({ id }: Asked<typeof ListFollowing>): Reply<typeof ListFollowing> => ({
    items: id === sampleUser.id ? people.filter((person) => marked.following.has(person.id)) : [],
  }),
  "GET /users/:id/followers": () => ({ items: [], nextBefore: null }),
  "POST /users/:id/follow": ({ id }: Asked<typeof Follow>) => void marked.following.add(id),
  "DELETE /users/:id/follow": ({ id }: Asked<typeof Follow>) => void marked.following.delete(id),

  "GET /discover/posts": (): Reply<typeof ListPosts> => ({ items: posts(), tasks: [] }),
  "GET /discover/posts/:id": readPost,
  "GET /discover/posts/:id/comments": () => ({ items: [] }),
  "PUT /discover/posts/:id/like": ({ id }: Asked<typeof LikePost>) => void marked.liked.add(id),
  "DELETE /discover/posts/:id/like": ({ id }: Asked<typeof LikePost>) => void marked.liked.delete(id),

  "GET /task-favorites/mine": (): Reply<typeof ListFavorites> => ({
    items: demonstrationTasks.filter(({ id }) => marked.favorites.has(id)).map(withTaskId),
  }),
  "PUT /tasks/:id/favorite": ({ id }: Asked<typeof AddFavorite>) => void marked.favorites.add(id),
  "DELETE /tasks/:id/favorite": ({ id }: Asked<typeof AddFavorite>) => void marked.favorites.delete(id),
  "GET /task-blocks/mine": (): Reply<typeof ListTaskBlocks> => ({
    items: demonstrationTasks.filter(({ title }) => blockedTitles().includes(title)).map(withTaskId),
  }),
  "PUT /tasks/:id/block": ({ id }: Asked<typeof BlockTask>) =>
    store(BLOCKED_KEY, JSON.stringify([...blockedTitles(), taskOf(id).title])),
  "GET /task-views/mine": (): Reply<typeof ListTaskViews> => ({ items: marked.views }),
  "POST /tasks/:id/views": recordView,

  "GET /support/tickets": () => ({ items: [], total: 0 }),
  "GET /official-activities": () => ({ items: [] }),
  "GET /game-trials/providers": () => ({ items: [] }),

  "GET /notifications": () => ({ items: [], nextBefore: null }),
  "POST /notifications/read-all": () => ({ updatedCount: 0 }),
  "GET /notifications/unread-count": () => ({ count: 0 }),
  "GET /official-messages": () => ({ items: [], unreadCount: 0 }),
};

/** These last as long as the page. */
const marked = {
  following: new Set<string>([publishers[0].id]),
  liked: new Set<string>(),
  favorites: new Set<string>(),
  views: [] as TaskView[],
};

const BLOCKED_KEY = "korvel-blocked-task-titles";

function blockedTitles(): string[] {
  const stored = readStoredJson(BLOCKED_KEY);
  return Array.isArray(stored) ? stored : [];
}

const withTaskId = (task: ServerTask) => ({ ...task, taskId: task.id });

const people: UserRef[] = publishers.map(({ id, name, avatarUrl }) => ({
  id,
  publicId: id,
  displayName: name,
  avatarUrl,
}));

function recordView({ id, body }: Asked<typeof RecordTaskView>) {
  const { title, category, bountyName, status, unitRewardMicros } = taskOf(id);
  const viewedAt = new Date().toISOString();
  const view = { taskId: id, title, category, bountyName, status, unitRewardMicros, viewedAt, ...body };
  marked.views = [view, ...marked.views.filter(({ taskId }) => taskId !== id)];
}

function readStore({ id }: Asked<typeof ReadStore>): Reply<typeof ReadStore> {
  const isOwn = id === sampleUser.id;
  const publisher = publishers.find((person) => person.id === id);
  const person = isOwn ? sampleUser : people.find((person) => person.id === id);
  if (!person) throw refusal("用户不存在");
  const ratings = getApplicationRatings().filter(({ publisherId }) => publisherId === id);
  const goodRatings = ratings.filter(({ stars }) => stars >= 4).length;
  const tasks = tasksNow().filter(({ publisherId }) => publisherId === id);
  return {
    nextBefore: null,
    store: {
      user: {
        id: person.id,
        publicId: person.publicId,
        displayName: person.displayName,
        avatarUrl: publisher?.avatarUrl ?? accountRecord().avatarUrl,
        bio: "",
        reputationScore: reputationScore({ ratings: ratings.length, goodRatings, reputationAdjust: 0 }),
      },
      tasks,
      openTaskCount: tasks.filter(({ availableSlots }) => availableSlots > 0).length,
      completedCount: tasks.reduce((sum, task) => sum + task.completedCount, 0),
      followingCount: publisher?.following ?? marked.following.size,
      followersCount: publisher ? publisher.fans + Number(marked.following.has(id)) : 18_000,
    },
  };
}

function posts(): DiscoverPost[] {
  const news: DiscoverPost[] = [
    {
      id: "post-publisher" as DiscoverPost["id"],
      type: "publisher",
      ...(people[0] && { author: people[0] }),
      title: "星屿物语试玩招募",
      content: "海岛经营新游开放试玩，玩到第10关约需十分钟，60分钟内审核。截图请保留玩家编号。",
      publishedAt: new Date(Date.now() - 3 * 3_600_000).toISOString(),
      payload: { channels: ["推荐", "关注"], coverIcon: "🎮" },
      likeCount: 268,
      commentCount: 0,
      likedByMe: false,
    },
    ...articles.map(
      (article): DiscoverPost => ({
        id: article.id as DiscoverPost["id"],
        type: article.type,
        title: article.title ?? "",
        content: article.content ?? "",
        publishedAt: new Date(article.publishedAt ?? 0).toISOString(),
        payload: article.payload ?? {},
        likeCount: 0,
        commentCount: 0,
        likedByMe: false,
      }),
    ),
  ];
  return news.map((post) => {
    const likedByMe = marked.liked.has(post.id);
    return { ...post, likedByMe, likeCount: post.likeCount + Number(likedByMe) };
  });
}

function readPost({ id }: Asked<typeof ReadPost>): Reply<typeof ReadPost> {
  const post = posts().find((post) => post.id === id);
  if (!post) throw refusal("动态不存在");
  return { post, relatedTasks: tasksNow().slice(0, 4) };
}
