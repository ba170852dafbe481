import type { FastifyReply, FastifyRequest } from "fastify";
import { ownTurns } from "../base/turns";
import type { Database } from "../database/connection";
import { type AnyAsked, askedOf } from "./asked";
import { bodyBytes, countRequest } from "./attempts";
import { turnOf } from "./own-line";

const isLarge = (request: FastifyRequest) =>
  bodyBytes(request) > (request.server.initialConfig.bodyLimit ?? 0);

const inOwnTurn = ownTurns("前面的图片或视频还在上传，请等它完成后再试", { mostWaiting: 5 });

/**
 * Route hook before a large body is read, which takes up to two hundred megabytes of memory: its sender is asked for
 * his right first, and sends one at a time. `mayAsk` is given no body.
 */
export const largeInTurn =
  (mayAsk: (db: Database, asked: AnyAsked) => Promise<unknown>) =>
  async (request: FastifyRequest, _reply: FastifyReply) => {
    if (!isLarge(request)) return;
    await mayAsk(request.server.db, askedOf(request));
    await turnOf(request, inOwnTurn);
  };

/** Route options that allow large bodies, of which a user may send 30 a minute. */
export const largeBodies = (bodyLimit: number, mayAsk: Parameters<typeof largeInTurn>[0]) => ({
  bodyLimit,
  preParsing: [
    async (request: FastifyRequest) => {
      if (isLarge(request)) await countRequest(request);
    },
    largeInTurn(mayAsk),
  ],
});
