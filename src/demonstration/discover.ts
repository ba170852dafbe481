/*
 * Serves a feed of sample posts and starting articles, and lets the user like them. One function
 * builds the whole feed on each request and lays the kept likes over it; reading a single post
 * searches that same feed, so list and detail agree on like counts. Only the ids of liked posts
 * are stored, not the counts.
 */
import type { DiscoverPost, LikePost, ListPosts, ReadPost } from "../../contract/discover";
import type { Reply } from "../../contract/endpoint";
import { articles } from "../../server/starting-data/discover";
import type { Action } from "../client/area";
import { refusal, type SimulatedRequest } from "../client/demonstration";
import { showToast } from "../shell/toast";
import { hoursAgo } from "./hours-ago";
import { keptMarks } from "./kept";
import { people } from "./stores";
import { tasksNow } from "./tasks";

/** The discover feed without a server. Nobody would read a comment, so none can be written. */
export const discoverAnswers = {
  "GET /discover/posts": (): Reply<typeof ListPosts> => ({ items: posts(), tasks: [] }),
  "GET /discover/posts/:id": readPost,
  "GET /discover/posts/:id/comments": () => ({ items: [] }),
  "PUT /discover/posts/:id/like": ({ id }: SimulatedRequest<typeof LikePost>) => liked.add(id),
  "DELETE /discover/posts/:id/like": ({ id }: SimulatedRequest<typeof LikePost>) => liked.remove(id),
};

/**
 * The comment control shows a message and sends no request.
 */
export const discoverActions: Action[] = [
  { control: "[data-discover-comment]", run: () => showToast("评论入口已打开") },
];

/**
 * Keyed by post id, so the ids of samples and articles must stay fixed for a like to find its post
 * again.
 */
const liked = keptMarks("korvel-demonstration-liked");

/** Beside the articles that a server begins with */
const samplePosts = (): DiscoverPost[] => [
  {
    id: "post-game" as DiscoverPost["id"],
    type: "publisher",
    ...(people[0] && { author: people[0] }),
    title: "星屿物语试玩招募",
    content: "海岛经营新游开放试玩，玩到第10关约需十分钟，60分钟内审核。截图请保留玩家编号。",
    publishedAt: hoursAgo(3),
    payload: { channels: ["推荐", "关注"], coverSub: "十分钟试玩 · 快速审核", coverIcon: "🎮" },
    likeCount: 268,
    commentCount: 36,
    likedByMe: false,
  },
  {
    id: "post-community" as DiscoverPost["id"],
    type: "publisher",
    ...(people[1] && { author: people[1] }),
    title: "青木社区简单任务上新",
    content: "关注和投票两个任务今天加了名额，两三分钟就能做完。提交前请确认截图里能看到你的社区昵称。",
    publishedAt: hoursAgo(7),
    payload: { channels: ["推荐", "关注"], coverSub: "步骤少 · 名额多", coverIcon: "🌿" },
    likeCount: 119,
    commentCount: 18,
    likedByMe: false,
  },
  {
    id: "post-publishers" as DiscoverPost["id"],
    type: "guide",
    title: "怎样挑一位靠谱的发布者",
    content: "报名前进店铺看一眼，好评率和完成数都写在那里。",
    publishedAt: hoursAgo(26),
    payload: {
      presentation: "article",
      channels: ["推荐", "攻略"],
      icon: "🏪",
      tag: "发布者精选",
      intro: "报名前进店铺看一眼，好评率和完成数都写在那里。",
      article: {
        sections: [
          ["先看店铺", "在任务详情点发布者头像，可以看到在线任务、已完成数和好评率。"],
          ["再看审核", "带“快审”标志的任务承诺限时审核，超时未处理会自动通过。"],
          ["合适就关注", "关注之后，对方的动态会出现在发现页的“关注”频道。"],
        ],
      },
    },
    likeCount: 0,
    commentCount: 0,
    likedByMe: false,
  },
];

/**
 * The feed is not sorted by date: the samples come first, then the articles in their own order.
 */
function posts(): DiscoverPost[] {
  // The samples are made by a call, so their ages are counted anew: a post from hoursAgo(3) stays
  // three hours old. An article without a date falls to the start of 1970, and one with an
  // unreadable date would make toISOString throw.
  const news = [
    ...samplePosts(),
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
    const likedByMe = liked.has(post.id);
    // The count in the data excludes the user, so a like adds 1: 268 becomes 269, and returns to
    // 268 when it is withdrawn.
    return { ...post, likedByMe, likeCount: post.likeCount + Number(likedByMe) };
  });
}

function readPost({ id }: SimulatedRequest<typeof ReadPost>): Reply<typeof ReadPost> {
  // An id outside the feed is refused in the next line, so the answer has a post.
  const post = posts().find((post) => post.id === id);
  if (!post) throw refusal("动态不存在");
  // The related tasks are the first four current ones, whichever post is read.
  return { post, relatedTasks: tasksNow().slice(0, 4) };
}
