import { Type } from "typebox";
import { IdempotencyKey } from "./common";
import type { Endpoint } from "./endpoint";

/** Whether a write of the user with this key has been carried out. Unlike a repetition, asking never makes it. */
export const ReadWrite = {
  route: "GET /writes/:key",
  params: Type.Object({ key: IdempotencyKey }),
  response: { 200: Type.Object({ carriedOut: Type.Boolean() }) },
} satisfies Endpoint;
