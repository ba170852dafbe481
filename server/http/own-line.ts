import { setMaxListeners } from "node:events";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { ownTurns } from "../base/turns";
import type { SignedInUser } from "./asked";

declare module "fastify" {
  interface FastifyRequest {
    /** Called when the handler has ended, also when nobody waits for its reply any more */
    handled: () => void;
    /** Of a signed-in user: resolves when the handler has ended and the reply has left. */
    over: Promise<unknown>;
  }
}

/** The app asks for sixteen things when it starts, through the six connections of a browser. */
const MOST_AT_WORK = 10;
const MOST_WAITING = 50;

export type Counted = Pick<SignedInUser, "id" | "typedPasswordAt" | "isOnlyNear">;

/** How it is known that whoever asks has typed the password */
export const howTyped = ({ typedPasswordAt, isOnlyNear }: Omit<Counted, "id">) =>
  typedPasswordAt && (isOnlyNear ? "near" : "proved");

/**
 * By whom requests are counted. Whoever has typed the password is counted apart from a copy of his token, which could
 * otherwise use up all that he may do, and with it his way to end its session.
 */
export const counted = (user: Counted) => `${user.id} ${howTyped(user) ?? ""}`;

/**
 * Each user has a line of his own: however much he asks for, the database's connections are not all his. A request
 * that waits holds neither a connection nor a body.
 */
export function keepLines(app: FastifyInstance) {
  const connections = app.db.$client.options.max ?? MOST_AT_WORK;
  const inOwnTurn = ownTurns("同时进行的操作过多，请等前面的操作完成后再试", {
    atOnce: Math.min(MOST_AT_WORK, Math.max(1, Math.floor(connections / 2))),
    mostWaiting: MOST_WAITING,
  });
  app.decorateRequest("handled", () => {});
  app.decorateRequest("over");
  app.addHook("preParsing", async (request, reply) => {
    if (!request.user) return;
    // A reply counts until it has left, because it fills the memory. A client who hangs up does not stop the handler.
    const handled = new Promise<void>((resolve) => {
      request.handled = resolve;
    });
    request.over = Promise.all([handled, hasLeft(request, reply)]);
    await turnOf(request, inOwnTurn);
  });
  app.addHook("onSend", async (request) => request.handled());
}

/** Waits until it is a request's turn, which lasts until the request is over. */
export function turnOf(request: FastifyRequest, inOwnTurn: ReturnType<typeof ownTurns>) {
  const { user, socket, over } = request;
  return new Promise<void>((begin, refuse) => {
    const work = () => {
      begin();
      return over;
    };
    inOwnTurn(user ? counted(user) : "", work, () => !socket.destroyed).catch(refuse);
  });
}

function hasLeft({ socket }: FastifyRequest, { raw }: FastifyReply) {
  return new Promise<void>((resolve) => {
    function end() {
      socket.off("close", end);
      resolve();
    }
    if (socket.destroyed) return resolve();
    // A reply that still waits for an earlier one on its connection does not tell when that closes. There can be many.
    setMaxListeners(0, socket);
    socket.once("close", end);
    raw.once("finish", end);
  });
}
