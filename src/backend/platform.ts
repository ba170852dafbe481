/*
 * Fills one shared object from a table of endpoints, whose entries hold a path, an empty value and
 * a function that picks what is kept of the reply. A sync sends the wanted reads side by side,
 * passes each through `newest` so that an overtaken reply is dropped, stores the picked value
 * under the entry's name and redraws once at the end. Parts that show invitation earnings wait for
 * a booking request first. Forgetting puts the empty values back, except for the home
 * configuration.
 */
import type { ListBenefits } from "../../contract/benefits";
import type { ListMembershipPlans, ListProducts, ReadCommerce } from "../../contract/commerce";
import type { ListContent } from "../../contract/content";
import type { ListConversations } from "../../contract/conversations";
import type { ListPosts } from "../../contract/discover";
import type { ListDisputes } from "../../contract/disputes";
import type { Endpoint, Reply } from "../../contract/endpoint";
import type { ReadHomeConfig } from "../../contract/home";
import type { ReadInvites } from "../../contract/invites";
import type { CountUnreadNotifications, ListOfficialMessages } from "../../contract/notifications";
import type { ListBindings, ReadProfile } from "../../contract/profile";
import type { ListOwnReports } from "../../contract/reports";
import type { ListRewardConfigurations, ReadLeaderboards } from "../../contract/rewards";
import type { ListBlacklist, ListFollowing } from "../../contract/stores";
import type { ListFavorites, ListProjectNames, ListTaskBlocks, ListTaskViews } from "../../contract/tasks";
import type { ListWithdrawals } from "../../contract/wallet";
import { redraw } from "../shell/redraw";
import { api, send } from "./api";
import { newest } from "./newest";
import { session } from "./session";

/** A part of the platform state: where it is read, what it is before, and what of the reply is kept. */
interface Part<Value> {
  /**
   * Called anew for each read, since a path may hold the id of the user signed in at that moment.
   */
  path: () => string;
  /**
   * The same object is put back at every reset, so it must not be changed in place: an item pushed
   * into it would survive `forgetPlatformState`.
   */
  empty: Value;
  /**
   * `never` accepts a taker of any reply type, which is why `keep` has to cast.
   */
  take: (reply: never) => Value;
}

function part<E extends Endpoint, Value>(
  path: string | (() => string),
  empty: Value,
  take: (reply: Reply<E>) => Value,
): Part<Value> {
  // A fixed path becomes a function too, so that `readPart` can call them all alike.
  return { path: typeof path === "string" ? () => path : path, empty, take };
}

/** Endpoints that answer `{ items }`. */
function items<E extends Endpoint>(path: string | (() => string)) {
  type Items = Reply<E> extends { items: infer List } ? List : never;
  return part<E, Items>(
    path,
    [] as unknown as Items,
    (reply) => (reply as unknown as { items: Items }).items,
  );
}

const parts = {
  profile: part<typeof ReadProfile, Reply<typeof ReadProfile>["profile"] | null>(
    "/profile",
    null,
    (reply) => reply.profile,
  ),
  bindings: items<typeof ListBindings>("/profile/bindings"),
  blacklist: items<typeof ListBlacklist>("/blacklist"),
  following: items<typeof ListFollowing>(() => `/users/${session()?.user.id}/following`),
  conversations: items<typeof ListConversations>("/conversations"),
  officialMessages: part<typeof ListOfficialMessages, Reply<typeof ListOfficialMessages>>(
    "/official-messages",
    { items: [], unreadCount: 0 },
    whole,
  ),
  unreadNotifications: part<typeof CountUnreadNotifications, number>(
    "/notifications/unread-count",
    0,
    ({ count }) => count,
  ),
  withdrawals: items<typeof ListWithdrawals>("/wallet/withdrawals"),
  products: items<typeof ListProducts>("/products"),
  projectNames: items<typeof ListProjectNames>("/project-names"),
  membershipPlans: items<typeof ListMembershipPlans>("/membership-plans"),
  commerce: part<typeof ReadCommerce, Reply<typeof ReadCommerce> | null>("/commerce/mine", null, whole),
  benefits: items<typeof ListBenefits>("/benefits"),
  invite: part<typeof ReadInvites, Reply<typeof ReadInvites> | null>("/invites/mine", null, whole),
  leaderboard: part<typeof ReadLeaderboards, Reply<typeof ReadLeaderboards> | null>(
    "/leaderboards/rewards",
    null,
    whole,
  ),
  rewardConfigurations: items<typeof ListRewardConfigurations>("/reward-configurations"),
  views: items<typeof ListTaskViews>("/task-views/mine"),
  reports: items<typeof ListOwnReports>("/reports/mine"),
  orderDisputes: items<typeof ListDisputes>("/order-disputes?direction=all"),
  discoverPosts: items<typeof ListPosts>("/discover/posts?limit=100"),
  favorites: items<typeof ListFavorites>("/task-favorites/mine"),
  taskBlocks: items<typeof ListTaskBlocks>("/task-blocks/mine"),
  homeConfig: part<typeof ReadHomeConfig, Reply<typeof ReadHomeConfig>["config"] | null>(
    "/ui/home-config",
    null,
    (reply) => reply.config,
  ),
  announcements: items<typeof ListContent>("/content?type=announcement"),
  rules: items<typeof ListContent>("/content?type=rule"),
  violationNotices: items<typeof ListContent>("/content?type=violation_notice"),
};

function whole<Value>(reply: Value): Value {
  return reply;
}

type Parts = typeof parts;
export type PlatformPart = keyof Parts;
type Platform = { [Name in PlatformPart]: Parts[Name]["empty"] };

const names = Object.keys(parts) as PlatformPart[];

/** What the server knows of the user beside tasks, sign-ups and money, as last read. */
export const platform = emptyPlatform();

/**
 * A part stays in here when a later read fails; only forgetting takes it out.
 */
const readParts = new Set<PlatformPart>();

/** Before the first reply nobody knows whether a list is empty. */
export const isRead = (name: PlatformPart) => readParts.has(name);

let booking: Promise<unknown> | null = null;

/** Has the server book what invitations have earned since. Whatever shows it is read afterwards. */
function bookEarnings(): Promise<unknown> {
  // Parts read together share one booking: a sync of `invite` and `leaderboard` sends one POST,
  // not two. Its failure is swallowed, so the figures are read even then.
  booking ??= api("POST /invites/reconcile")
    .catch(() => {})
    .finally(() => {
      // Cleared once it has settled, so that the next sync books again instead of reusing an old
      // outcome.
      booking = null;
    });
  return booking;
}

const showEarnings = new Set<PlatformPart>(["invite", "leaderboard"]);

/** Reads the named parts again, or all of them. Each may fail alone: what it fills then stays as it was. */
export async function syncPlatformState(wanted: PlatformPart[] = names) {
  if (!session()) return;
  // Each read catches its own failure; otherwise the first one would reject the whole and skip the
  // redraw.
  await Promise.all(wanted.map((name) => readPart(name).catch(() => {})));
  redraw();
}

/**
 * The part's name is the scope for `newest`: when two reads of `rules` overlap, the reply to the
 * earlier one is dropped even if it comes last.
 */
function readPart(name: PlatformPart) {
  const read = () => send(parts[name].path());
  return newest(
    name,
    () => (showEarnings.has(name) ? bookEarnings().then(read) : read()),
    (reply) => keep(name, reply),
  );
}

/** What a visitor sees too. */
export async function syncHomeConfiguration() {
  // Unlike in `syncPlatformState`, a failure reaches the caller, and nothing is redrawn then.
  await readPart("homeConfig");
  redraw();
}

export function forgetPlatformState() {
  const { homeConfig } = platform;
  // The object is refilled, not replaced, because importers hold on to it. Later sources win, so
  // the saved `homeConfig` overrides its empty value.
  Object.assign(platform, emptyPlatform(), { homeConfig });
  readParts.clear();
}

function keep(name: PlatformPart, reply: unknown) {
  // Should `take` throw, neither the value nor the mark below changes, and the read counts as
  // failed.
  Object.assign(platform, { [name]: parts[name].take(reply as never) });
  readParts.add(name);
}

function emptyPlatform(): Platform {
  return Object.fromEntries(names.map((name) => [name, parts[name].empty])) as Platform;
}
