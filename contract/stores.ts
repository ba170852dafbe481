import { type Static, Type } from "typebox";
import { Empty, Iso, idOf, listOf, pathId, UserRef } from "./common";
import type { Endpoint } from "./endpoint";
import { ServerTask } from "./tasks";

const StoreUser = Type.Object({
  ...UserRef.properties,
  bio: Type.String(),
  /** percent, one decimal */
  reputationScore: Type.Number(),
});

export const ServerStore = Type.Object({
  user: StoreUser,
  tasks: Type.Array(ServerTask),
  followingCount: Type.Integer(),
  followersCount: Type.Integer(),
});
export type ServerStore = Static<typeof ServerStore>;

const BlacklistEntry = Type.Object({
  id: idOf<"user">(),
  publicId: Type.String(),
  displayName: Type.String(),
  reason: Type.String(),
  createdAt: Iso,
});

export const ReadStore = {
  route: "GET /users/:id/store",
  params: pathId<"user">(),
  response: { 200: Type.Object({ store: ServerStore }) },
} satisfies Endpoint;

export const ListFollowing = {
  route: "GET /users/:id/following",
  params: pathId<"user">(),
  response: { 200: listOf(UserRef) },
} satisfies Endpoint;

export const ListFollowers = {
  route: "GET /users/:id/followers",
  params: pathId<"user">(),
  response: { 200: listOf(UserRef) },
} satisfies Endpoint;

export const Follow = {
  route: "POST /users/:id/follow",
  params: pathId<"user">(),
  response: { 200: Empty },
} satisfies Endpoint;

export const Unfollow = {
  route: "DELETE /users/:id/follow",
  params: pathId<"user">(),
  response: { 200: Empty },
} satisfies Endpoint;

export const ListBlacklist = {
  route: "GET /blacklist",
  response: { 200: listOf(BlacklistEntry) },
} satisfies Endpoint;

export const BarMember = {
  route: "PUT /blacklist/:id",
  params: pathId<"user">(),
  body: Type.Object({ reason: Type.String({ maxLength: 200 }) }),
  response: { 200: Empty },
} satisfies Endpoint;

export const ReadmitMember = {
  route: "DELETE /blacklist/:id",
  params: pathId<"user">(),
  response: { 200: Empty },
} satisfies Endpoint;
