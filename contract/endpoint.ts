import type { Static, TSchema } from "typebox";

export type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** One endpoint: where it is asked, with what, and what it answers. */
export interface Endpoint {
  /** Below `/api/v1`: "POST /applications/:id/cancel" */
  route: `${Method} /${string}`;
  params?: TSchema;
  querystring?: TSchema;
  body?: TSchema;
  /** None where there is nothing to tell but the success. */
  reply?: TSchema;
}

type Part<Schema, Otherwise> = Schema extends TSchema ? Static<Schema> : Otherwise;

export type Params<E extends Endpoint> = Part<E["params"], undefined>;
export type Query<E extends Endpoint> = Part<E["querystring"], undefined>;
export type Body<E extends Endpoint> = Part<E["body"], undefined>;
export type Reply<E extends Endpoint> = Part<E["reply"], Record<string, never>>;

/** The path parameters of a route: "id" and "n" in "POST /publisher/applications/:id/proofs/:n/token" */
export type Blanks<R> = R extends `${string}:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Further}`
    ? Name | Blanks<Further>
    : Rest
  : never;
