/*
 * Describes what is sent and answered for a user's store, for following, and for the blacklist.
 * The store and the followers are read page by page through `before`, while the followed users and
 * the barred members come as plain lists. The same `pathId<"user">()` names the other user in the
 * routes that take an id.
 */
import { type Static, Type } from "typebox";
import { Before, Iso, idOf, listOf, nullable, pageOf, pathId, UserRef, Who } from "./common";
import type { Endpoint } from "./endpoint";
import { ServerTask } from "./tasks";

const StoreUser = Type.Object({
  ...UserRef.properties,
  bio: Type.String(),
  /** percent, one decimal */
  reputationScore: Type.Number({ untold: 100 }),
});

export const ServerStore = Type.Object({
  user: StoreUser,
  tasks: Type.Array(ServerTask),
  followingCount: Type.Integer(),
  followersCount: Type.Integer(),
  /** These two count all the user's tasks, not only those of the page. */
  openTaskCount: Type.Integer(),
  completedCount: Type.Integer(),
});
export type ServerStore = Static<typeof ServerStore>;

const BarredMember = Type.Object({
  id: idOf<"user">(),
  ...Who.properties,
  reason: Type.String(),
  createdAt: Iso,
});

/**
 * `before` moves only the tasks along: the user and the four counts sit in the same `store`
 * object, so they come again with a later page.
 */
export const ReadStore = {
  route: "GET /users/:id/store",
  params: pathId<"user">(),
  querystring: Type.Object({ before: Before }),
  reply: Type.Object({ store: ServerStore, nextBefore: nullable(Type.String()) }),
} satisfies Endpoint;

/**
 * Takes no `before`, unlike `ListFollowers`, so a caller cannot ask for a later part.
 */
export const ListFollowing = {
  route: "GET /users/:id/following",
  params: pathId<"user">(),
  reply: listOf(UserRef),
} satisfies Endpoint;

export const ListFollowers = {
  route: "GET /users/:id/followers",
  params: pathId<"user">(),
  querystring: Type.Object({ before: Before }),
  reply: pageOf(UserRef),
} satisfies Endpoint;

export const Follow = {
  route: "POST /users/:id/follow",
  params: pathId<"user">(),
} satisfies Endpoint;

export const Unfollow = {
  route: "DELETE /users/:id/follow",
  params: pathId<"user">(),
} satisfies Endpoint;

export const ListBarredMembers = {
  route: "GET /blacklist",
  reply: listOf(BarredMember),
} satisfies Endpoint;

/**
 * `reason` must be sent but may be "", as only its upper limit of 200 is set.
 */
export const BarMember = {
  route: "PUT /blacklist/:id",
  params: pathId<"user">(),
  body: Type.Object({ reason: Type.String({ maxLength: 200 }) }),
} satisfies Endpoint;

export const ReadmitMember = {
  route: "DELETE /blacklist/:id",
  params: pathId<"user">(),
} satisfies Endpoint;
