/*
 * Gathers, at the type level alone, the endpoints that the listed contract modules export and
 * indexes them by their route text. `typeof import(...)` is erased on compiling, so using
 * `Endpoints` or `Route` loads no schema at run time. The modules feed `EndpointsOf`, its results
 * join in one union, and the mapped type turns that union into a lookup table.
 */
import type { Endpoint } from "./endpoint";

/**
 * `Domain[keyof Domain]` is the union of a module's exported values; `Extract` drops those that do
 * not fit `Endpoint`, such as the schema `RewardBoard` beside `ReadLeaderboards`.
 */
type EndpointsOf<Domain> = Extract<Domain[keyof Domain], Endpoint>;

/**
 * A new contract module must be added here by hand, or its routes stay unknown to `Endpoints`.
 */
type AnyEndpoint =
  | EndpointsOf<typeof import("./account")>
  | EndpointsOf<typeof import("./activities")>
  | EndpointsOf<typeof import("./admin/queues")>
  | EndpointsOf<typeof import("./admin/catalog")>
  | EndpointsOf<typeof import("./admin/content")>
  | EndpointsOf<typeof import("./admin/finance")>
  | EndpointsOf<typeof import("./admin/holdings")>
  | EndpointsOf<typeof import("./admin/system")>
  | EndpointsOf<typeof import("./admin/overview")>
  | EndpointsOf<typeof import("./admin/tasks")>
  | EndpointsOf<typeof import("./admin/users")>
  | EndpointsOf<typeof import("./applications")>
  | EndpointsOf<typeof import("./benefits")>
  | EndpointsOf<typeof import("./commerce")>
  | EndpointsOf<typeof import("./content")>
  | EndpointsOf<typeof import("./conversations")>
  | EndpointsOf<typeof import("./discover")>
  | EndpointsOf<typeof import("./disputes")>
  | EndpointsOf<typeof import("./exports")>
  | EndpointsOf<typeof import("./files")>
  | EndpointsOf<typeof import("./home")>
  | EndpointsOf<typeof import("./invites")>
  | EndpointsOf<typeof import("./notifications")>
  | EndpointsOf<typeof import("./privacy")>
  | EndpointsOf<typeof import("./profile")>
  | EndpointsOf<typeof import("./promotion")>
  | EndpointsOf<typeof import("./publisher")>
  | EndpointsOf<typeof import("./publishing")>
  | EndpointsOf<typeof import("./reports")>
  | EndpointsOf<typeof import("./rewards")>
  | EndpointsOf<typeof import("./stores")>
  | EndpointsOf<typeof import("./support")>
  | EndpointsOf<typeof import("./tasks")>
  | EndpointsOf<typeof import("./violations")>
  | EndpointsOf<typeof import("./wallet")>
  | EndpointsOf<typeof import("./writes")>;

/** Every endpoint by its route: `Endpoints["POST /applications/:id/cancel"]` */
export type Endpoints = { [E in AnyEndpoint as E["route"]]: E };

export type Route = keyof Endpoints;
