/*
 * Describes the start page of the administrators' console, its search across users, tasks and
 * violation cases, and the notices addressed to an administrator. The overview gathers figures,
 * waiting queues, daily trends and recent activity in one reply. The notice requests are built
 * from the users' own by spreading them and replacing the route, so a change to those reaches
 * these too.
 */
import { Type } from "typebox";
import { Cents, Code, Filter, Iso, Limit, Micros, Who } from "../common";
import type { Endpoint } from "../endpoint";
import {
  CountUnreadNotifications,
  ListNotifications,
  MarkAllNotificationsRead,
  MarkNotificationRead,
} from "../notifications";
import { TimelineEntry } from "./system";
import { AdminTask } from "./tasks";
import { AdminUser } from "./users";

const Count = Type.Integer();

/**
 * `days` is 7, 14 or 30 and may be left out; the reply's `period` says which days were counted.
 * Figures whose names end in `InPeriod` depend on it, while balances, pending reviews and the
 * queues do not carry that mark. An activity without a title has its `type` named as the other
 * source, and a general wording for when nothing is told.
 */
export const ReadOverview = {
  route: "GET /admin/dashboard/overview",
  querystring: Type.Object({ days: Type.Optional(Type.Integer({ enum: [7, 14, 30] })) }),
  reply: Type.Object({
    metrics: Type.Object({
      users: Type.Object({ total: Count, newToday: Count }),
      tasks: Type.Object({ active: Count, reviewPending: Count }),
      applications: Type.Object({ pendingReview: Count, approvedInPeriod: Count }),
      finance: Type.Object({
        productSalesCentsInPeriod: Cents,
        walletBalanceCents: Cents,
        walletFrozenCents: Cents,
        pendingWithdrawalCents: Cents,
        platformRevenueMicrosInPeriod: Micros,
      }),
      commerce: Type.Object({ activeMemberships: Count, paidOrdersInPeriod: Count }),
    }),
    queues: Type.Object({
      taskReviews: Count,
      withdrawals: Count,
      reports: Count,
      appeals: Count,
      violationSubmissions: Count,
      identityVerifications: Count,
      payoutBindings: Count,
      /** without those that staff have set to wait for their user */
      tickets: Count,
    }),
    /** one for each of China's days, today last */
    trends: Type.Array(
      Type.Object({ date: Type.String(), newUsers: Count, newTasks: Count, approvedApplications: Count }),
    ),
    period: Type.Object({ days: Count, from: Type.String(), to: Type.String() }),
    recentActivity: Type.Array(
      Type.Object({
        type: Code,
        title: Type.String({ untold: "平台操作", orElse: ["type"] }),
        ...Type.Pick(TimelineEntry, ["detail", "actor", "createdAt"]).properties,
      }),
    ),
    generatedAt: Iso,
  }),
} satisfies Endpoint;

/**
 * As the limit holds for each of the three groups, a limit of 5 can bring up to 15 hits. An empty
 * `q` is refused, so this cannot serve to list everything.
 */
export const SearchEverything = {
  route: "GET /admin/search",
  /** `limit` counts for each group. */
  querystring: Type.Object({
    q: Type.String({ minLength: 1, maxLength: 200, message: "请输入搜索内容" }),
    limit: Type.Optional(Limit),
  }),
  reply: Type.Object({
    query: Type.String(),
    total: Count,
    groups: Type.Object({
      users: Type.Array(AdminUser),
      tasks: Type.Array(Type.Pick(AdminTask, ["title", "bountyName", "status", "publisher"])),
      violationCases: Type.Array(
        Type.Object({
          id: Type.String(),
          caseNo: Type.String({ orElse: ["id"] }),
          task: Type.Object({ title: Type.String() }),
          code: Type.String(),
          status: Code,
          publisher: Who,
        }),
      ),
    }),
  }),
} satisfies Endpoint;

// An administrator's own notices are asked for like a user's, and kept apart from them.

export const ListAdminNotices = {
  ...ListNotifications,
  route: "GET /admin/notifications",
  querystring: Type.Object({
    ...ListNotifications.querystring.properties,
    severity: Filter,
    type: Filter,
    entityType: Filter,
  }),
} satisfies Endpoint;

/**
 * The spread must come first: after `route` it would put the users' route back, and the
 * administrator's count would be asked for at the wrong place.
 */
export const CountAdminNotices = {
  ...CountUnreadNotifications,
  route: "GET /admin/notifications/unread-count",
} satisfies Endpoint;

/**
 * Params are kept from the users' request. The reply is loosened by `Type.Partial`, so callers
 * must not count on any of its members being there.
 */
export const MarkAdminNoticeRead = {
  ...MarkNotificationRead,
  route: "POST /admin/notifications/:id/read",
  reply: Type.Partial(MarkNotificationRead.reply),
} satisfies Endpoint;

/**
 * Loosened like the reply above: a caller learns of success from the request having succeeded, not
 * from what the reply holds.
 */
export const MarkAdminNoticesRead = {
  ...MarkAllNotificationsRead,
  route: "POST /admin/notifications/read-all",
  reply: Type.Partial(MarkAllNotificationsRead.reply),
} satisfies Endpoint;
