/*
 * Describes a feed of posts with their likes and comments. A post's id, taken from the list, leads
 * to the single post, its like and its comments, while a comment is deleted by its own id alone.
 * Tasks travel beside the posts as whole `ServerTask` records; a post itself holds at most a
 * task's id.
 */
import { type Static, Type } from "typebox";
import { IdempotencyKey, Iso, idOf, Limit, listOf, pathId, UserRef } from "./common";
import type { Endpoint } from "./endpoint";
import { ServerTask } from "./tasks";

/**
 * Author, task and payload may each be absent, so check before use. Inside `payload` every member
 * is optional too, down to the parts of `article`; a present `article` may still have no
 * `sections`.
 */
export const DiscoverPost = Type.Object({
  id: idOf<"post">(),
  type: Type.Enum(["publisher", "article", "guide", "task", "notice"]),
  author: Type.Optional(UserRef),
  taskId: Type.Optional(idOf<"task">()),
  title: Type.String(),
  content: Type.String(),
  publishedAt: Iso,
  payload: Type.Optional(
    Type.Object({
      presentation: Type.Optional(Type.Literal("article")),
      channels: Type.Optional(Type.Array(Type.Enum(["推荐", "关注", "攻略", "公告"]))),
      icon: Type.Optional(Type.String()),
      coverTitle: Type.Optional(Type.String()),
      coverSub: Type.Optional(Type.String()),
      coverIcon: Type.Optional(Type.String()),
      tag: Type.Optional(Type.String()),
      intro: Type.Optional(Type.String()),
      article: Type.Optional(
        Type.Object({
          tag: Type.Optional(Type.String()),
          intro: Type.Optional(Type.String()),
          /** heading and body */
          sections: Type.Optional(Type.Array(Type.Tuple([Type.String(), Type.String()]))),
        }),
      ),
    }),
  ),
  likeCount: Type.Integer(),
  commentCount: Type.Integer(),
  likedByMe: Type.Boolean(),
});
export type DiscoverPost = Static<typeof DiscoverPost>;

export const DiscoverComment = Type.Object({
  id: idOf<"message">(),
  user: UserRef,
  content: Type.String(),
  createdAt: Iso,
});
export type DiscoverComment = Static<typeof DiscoverComment>;

export const ListPosts = {
  route: "GET /discover/posts",
  querystring: Type.Object({ limit: Type.Optional(Limit) }),
  reply: Type.Object({
    items: Type.Array(DiscoverPost),
    /** Those on offer that the platform's own posts recommend */
    tasks: Type.Array(ServerTask),
  }),
} satisfies Endpoint;

export const ReadPost = {
  route: "GET /discover/posts/:id",
  params: pathId<"post">(),
  reply: Type.Object({
    post: DiscoverPost,
    relatedTasks: Type.Array(ServerTask),
  }),
} satisfies Endpoint;

/**
 * PUT here and DELETE in `UnlikePost` are idempotent by the rules of HTTP, so neither needs a key
 * as `WriteComment` does. Without a `reply` schema, `Reply` is an empty record: the new
 * `likeCount` has to come from reading the post or list.
 */
export const LikePost = {
  route: "PUT /discover/posts/:id/like",
  params: pathId<"post">(),
} satisfies Endpoint;

export const UnlikePost = {
  route: "DELETE /discover/posts/:id/like",
  params: pathId<"post">(),
} satisfies Endpoint;

export const ListComments = {
  route: "GET /discover/posts/:id/comments",
  params: pathId<"post">(),
  reply: listOf(DiscoverComment),
} satisfies Endpoint;

/**
 * `clientRequestId` keeps the bounds of `IdempotencyKey`, 1 to 200 characters. The reply holds the
 * whole comment, in the same form as an item of `ListComments`.
 */
export const WriteComment = {
  route: "POST /discover/posts/:id/comments",
  params: pathId<"post">(),
  body: Type.Object({
    content: Type.String({
      minLength: 1,
      maxLength: 1000,
      message: "请输入评论内容",
    }),
    clientRequestId: IdempotencyKey,
  }),
  reply: Type.Object({ comment: DiscoverComment }),
} satisfies Endpoint;

/**
 * Comments carry ids of the kind "message", so passing a post's id does not compile.
 */
export const DeleteComment = {
  route: "DELETE /discover/comments/:id",
  params: pathId<"message">(),
} satisfies Endpoint;
