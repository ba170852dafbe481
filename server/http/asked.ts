import type { FastifyRequest } from "fastify";
import type { Id } from "../../contract/common";
import type { Body, Endpoint, Params, Query, Reply } from "../../contract/endpoint";
import { networkOf } from "../base/network-address";
import type { Settings } from "../base/settings";
import type { Storage } from "../outside/storage";

export interface SignedInUser {
  id: Id<"user">;
  publicId: string;
  role: "user" | "admin";
  sessionId: Id<"session">;
  /** When the password was typed last into the app that asks */
  typedPasswordAt: Date | null;
  /** It sends no proof of that, but comes from where it was typed. So may a copy of its token. */
  isOnlyNear?: boolean;
}

/** The user of a public endpoint: null without a token. */
export type Visitor = SignedInUser | null;

/** The request as a handler gets it: validated, with its user. */
export interface Asked<E extends Endpoint = Endpoint, User extends Visitor = SignedInUser> {
  user: User;
  params: Params<E>;
  query: Query<E>;
  body: Body<E>;
  deviceId: string | null;
  /** Of an IPv6 address only its /56 */
  networkAddress: string;
  userAgent: string;
  /** "https://host": pictures are named by absolute addresses. */
  origin: string;
  /** False once the client has hung up */
  isAwaited: () => boolean;
  /** Where files lie, and the keys and switches of this server. */
  storage: Storage;
  settings: Settings;
  /** Only for the compiler: lets `transact` and `read` find the reply's type. */
  endpoint?: E;
}

/** How many rows a list gives. Whoever wants more than the most gets that many. */
export function limitOf({ limit }: { limit?: number }, most = 100, usual = most): number {
  return Math.min(limit ?? usual, most);
}

export type ReplyTo<A> = A extends { endpoint?: infer E } ? Reply<Extract<E, Endpoint>> : never;

// biome-ignore lint/suspicious/noExplicitAny: stands for every endpoint, whatever its schemas
export type AnyAsked = Asked<any, any>;

export function askedOf(request: FastifyRequest): AnyAsked {
  const { settings, storage } = request.server;
  return {
    user: request.user,
    params: request.params,
    query: request.query,
    body: request.body,
    deviceId: deviceIdOf(request),
    networkAddress: networkOf(request.ip),
    userAgent: request.headers["user-agent"] ?? "",
    origin: settings.publicUrl ?? `${request.protocol}://${request.host}`,
    isAwaited: () => !request.raw.socket.destroyed,
    storage,
    settings,
  };
}

function deviceIdOf(request: FastifyRequest): string | null {
  const deviceId = request.headers["x-device-id"];
  return typeof deviceId === "string" && /^[\w.:-]{16,200}$/.test(deviceId) ? deviceId : null;
}
