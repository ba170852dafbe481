import { type Static, Type } from "typebox";
import { Empty, Iso, idOf, listOf, pathId, UserRef } from "./common";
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
  params: pathId<"user">(),
  response: { 200: Type.Object({ store: ServerStore }) },
};

export const ListFollowing = {
  params: pathId<"user">(),
  response: { 200: listOf(UserRef) },
};

export const ListFollowers = {
  params: pathId<"user">(),
  response: { 200: listOf(UserRef) },
};

export const Follow = { params: pathId<"user">(), response: { 200: Empty } };

export const Unfollow = { params: pathId<"user">(), response: { 200: Empty } };

export const ListBlacklist = { response: { 200: listOf(BlacklistEntry) } };

export const BarMember = {
  params: pathId<"user">(),
  body: Type.Object({ reason: Type.String({ maxLength: 200 }) }),
  response: { 200: Empty },
};

export const ReadmitMember = {
  params: pathId<"user">(),
  response: { 200: Empty },
};
