import { Type } from "typebox";
import { IdempotencyKey } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * Whether a write of the user with this key has been carried out, and then the reply that it got.
 * Unlike a repetition, asking never carries it out.
 */
export const ReadWrite = {
  route: "GET /writes/:key",
  params: Type.Object({ key: IdempotencyKey }),
  reply: Type.Object({ carriedOut: Type.Boolean(), reply: Type.Optional(Type.Unknown()) }),
} satisfies Endpoint;
