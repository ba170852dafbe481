/*
 * Declares the request and reply schemas of the administrator's endpoints for the audit timeline,
 * the server's health and the system configuration. Each endpoint is a plain object checked with
 * `satisfies Endpoint`, which keeps its literal types; no request is handled here. The
 * configuration endpoints take their settings from `SystemSettings`, so a field added there can be
 * both read and saved. A save carries the version it expects, a reason and an idempotency key.
 */
import { Type } from "typebox";
import { SystemSettings } from "../account";
import { SHORTEST_REASON } from "../choices";
import {
  Code,
  countedPageOf,
  ExpectedVersion,
  Filter,
  IdempotencyKey,
  Iso,
  nullable,
  paging,
  Who,
} from "../common";
import type { Endpoint } from "../endpoint";
import { Administrator, Period, Snapshot, writtenText } from "./lists";

/**
 * `ReadAnyTask` picks `detail`, `actor` and `createdAt` out of this schema, so a change to one of
 * them also changes that reply. `type` may be absent, but if present it can only be
 * "task_operation".
 */
export const TimelineEntry = Type.Object({
  action: Type.String({ untold: "审计记录", orElse: ["source"] }),
  source: Type.String(),
  type: Type.Optional(Type.Literal("task_operation")),
  entityType: Type.String(),
  entityId: Type.String(),
  /** null: the system */
  actor: nullable(Who),
  createdAt: Iso,
  detail: Snapshot,
});

/**
 * Spreading `Period.properties` puts its fields flat beside the other filters. Options set on the
 * `Period` object itself do not come along.
 */
export const ListTimeline = {
  route: "GET /admin/audit-timeline",
  querystring: Type.Object({
    ...paging,
    source: Filter,
    /** or the user number */
    actorId: Filter,
    entityType: Filter,
    entityId: Filter,
    ...Period.properties,
  }),
  reply: countedPageOf(TimelineEntry),
} satisfies Endpoint;

export const ReadSystemHealth = {
  route: "GET /admin/system/health",
  reply: Type.Object({
    generatedAt: Iso,
    service: Type.Object({
      status: Code,
      uptimeSeconds: Type.Integer(),
      environment: Type.String({ untold: "unknown" }),
      nodeVersion: Type.String({ untold: "-" }),
    }),
    database: Type.Object({
      status: Code,
      pool: Type.Object({ total: Type.Integer(), idle: Type.Integer(), waiting: Type.Integer() }),
      migrations: Type.Object({
        current: Type.Boolean(),
        required: Type.String({ untold: "-" }),
        latest: Type.String(),
        latestAppliedAt: Iso,
      }),
    }),
    safeguards: Type.Object({
      rateLimiting: Type.Object({ enabled: Type.Boolean(), activeBuckets: Type.Integer() }),
    }),
    jobs: Type.Object({ dueTaskPlans: Type.Integer(), dueAccountDeletions: Type.Integer() }),
  }),
} satisfies Endpoint;

const Provider = Type.Object({
  configured: Type.Boolean(),
  provider: Type.String(),
  /** Its credentials by name, never in the clear */
  fields: Type.Optional(
    Type.Record(
      Type.String(),
      Type.Object({ configured: Type.Boolean(), valueMasked: Type.Optional(Type.String()) }),
    ),
  ),
});

/**
 * Makes each setting optional, so a reply may lack some and a save may name just those it changes.
 */
const SomeSettings = Type.Partial(SystemSettings);

export const ReadConfiguration = {
  route: "GET /admin/system/config",
  reply: Type.Object({
    current: Type.Object({ version: Type.Integer(), createdAt: Iso, settings: SomeSettings }),
    providers: Type.Object({
      sms: Provider,
      payment: Provider,
      payout: Provider,
      realName: Provider,
      wechat: Type.Optional(Provider),
      note: Type.Optional(Type.String()),
    }),
  }),
} satisfies Endpoint;

/**
 * The page's properties are spread so that `limit` and `offset` can stand beside them in one flat
 * object.
 */
export const ListConfigurationChanges = {
  route: "GET /admin/system/config/audit",
  querystring: Type.Object(paging),
  reply: Type.Object({
    ...countedPageOf(
      Type.Object({
        configVersion: Type.Integer(),
        createdAt: Iso,
        actor: Administrator,
        reason: Type.String({ untold: "未填写原因" }),
        changedFields: Type.Array(Type.String()),
        before: Snapshot,
        after: Snapshot,
      }),
    ).properties,
    limit: Type.Integer(),
    offset: Type.Integer(),
  }),
} satisfies Endpoint;

/**
 * A TypeBox object lets unknown keys pass by default, so `propertyNames` is what refuses a name
 * outside `SystemSettings`, with its own code and message. The optional marks of `SomeSettings`
 * survive the spread of its properties: `settings` with a single known key fits.
 */
export const SaveConfiguration = {
  route: "PATCH /admin/system/config",
  body: Type.Object({
    settings: Type.Object(SomeSettings.properties, {
      propertyNames: {
        enum: Object.keys(SystemSettings.properties),
        code: "SENSITIVE_CONFIG_FIELD_FORBIDDEN",
        message: "敏感凭据禁止通过系统配置页面读写",
      },
    }),
    expectedVersion: ExpectedVersion,
    reason: writtenText("修改原因", SHORTEST_REASON, 500),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ duplicated: Type.Optional(Type.Boolean()) }),
} satisfies Endpoint;
