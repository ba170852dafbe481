import type {
  FastifyInstance,
  FastifyReply,
  FastifyRequest,
  FastifySchema,
  RouteHandlerMethod,
  RouteShorthandOptions,
} from "fastify";
import { Type } from "typebox";
import type { Endpoint, Params, Query } from "../../contract/endpoint";
import type { Settings } from "../base/settings";
import type { Database } from "../database/connection";
import type { Storage } from "../outside/storage";

declare module "fastify" {
  interface FastifyInstance {
    db: Database;
    settings: Settings;
    storage: Storage;
  }
}

/** What the framework calls for a request. */
export type Handler = (request: FastifyRequest, reply: FastifyReply) => Promise<unknown>;

export type RequestFor<E extends Endpoint> = FastifyRequest<{ Params: Params<E>; Querystring: Query<E> }>;

/** The endpoints of one topic. */
export type Routes = (app: FastifyInstance) => Promise<void>;

const nothing = Type.Object({});

/** Registers a route from its contract: the address, and the schemas of request and reply. */
export function answer<E extends Endpoint>(
  app: FastifyInstance,
  { route, reply = nothing, ...request }: E,
  handler: (request: RequestFor<E>, reply: FastifyReply) => unknown,
  options: RouteShorthandOptions = {},
) {
  const [method = "", url = ""] = route.split(" ");
  app.route({
    ...options,
    method,
    url,
    schema: { ...request, response: { 200: reply } } as FastifySchema,
    handler: handler as RouteHandlerMethod,
  });
}
