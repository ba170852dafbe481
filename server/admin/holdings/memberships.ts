/*
 * Lists memberships with their holders, lists the adjustments made to one of them, and lets an
 * administrator extend, correct or end it. An adjustment runs in one transaction: the holder is
 * locked, the revision the caller saw is compared, the new columns are worked out, and only then
 * are they written, audited and told to the user. List rows and audit snapshots take their fields
 * from the same function, so they have the same shape. The lock has to come first, since the
 * comparison and the snapshots rest on the row it returns.
 */
import { and, desc, eq, inArray, sql } from "drizzle-orm";
import {
  AdjustMembership,
  ListMembershipAdjustments,
  ListMemberships,
} from "../../../contract/admin/holdings";
import type { BenefitSnapshot } from "../../../contract/commerce";
import { beijingTime } from "../../../rules/china-time";
import { expiryAfterPurchase, productIdOf } from "../../../rules/memberships";
import { clock } from "../../base/clock";
import { conflict, invalid, Refusal } from "../../base/refusal";
import type { Database, Tx } from "../../database/connection";
import { memberships, users } from "../../database/schema";
import type { ConfiguredProduct } from "../../holdings/configured-product";
import { changeMembership } from "../../holdings/memberships";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read, transact } from "../../http/transact";
import { record } from "../../records/audit";
import { configuration } from "../../records/configuration";
import { notifyUser } from "../../records/notices";
import { userMatches } from "../../records/user-search";
import { changesOf, readChanges } from "../audit-timeline";
import { equalIfGiven, instantOf, onePage } from "../list-parts";
import { holderColumns, holderReply, lockHolder } from "./holder";

export const membershipAdjustmentRoutes: Routes = async (app) => {
  answer(app, ListMemberships, read(listMemberships), administrator);
  answer(app, ListMembershipAdjustments, read(listAdjustments), administrator);
  answer(app, AdjustMembership, transact(adjustMembership), administrator);
};

type Membership = typeof memberships.$inferSelect;
type Adjusting = Asked<typeof AdjustMembership>;

/**
 * The most days one extension may add: 3650 passes, 3651 is refused.
 */
const MOST_DAYS = 3650;

/**
 * Dates become ISO text and missing values null. Of the benefits only the config version is kept,
 * not their content.
 */
function snapshotOf({ planId, benefits, startsAt, expiresAt, revision }: Membership) {
  return {
    planId,
    benefitConfigVersion: benefits?.configVersion ?? null,
    startsAt: startsAt?.toISOString() ?? null,
    expiresAt: expiresAt?.toISOString() ?? null,
    revision,
  };
}

async function listMemberships(db: Database, { query, settings }: Asked<typeof ListMemberships>) {
  const { userId, expiresAt, planId } = memberships;
  // Worked out from the expiry at query time: none is free, later than now is active, and one
  // equal to now is already expired. That is why ending a membership by setting its expiry to now
  // takes effect at once. The same expression is filtered and selected, so the two cannot
  // disagree.
  const status = sql<"free" | "active" | "expired">`CASE WHEN ${expiresAt} IS NULL THEN 'free'
    WHEN ${expiresAt} > ${clock.now()} THEN 'active' ELSE 'expired' END`;
  // The count below runs over memberships alone, so a condition may not name a column of the
  // joined users. The text search therefore looks up user ids in a subquery.
  const wanted = and(
    query.q
      ? inArray(userId, db.select({ id: users.id }).from(users).where(userMatches(query.q, settings)))
      : undefined,
    equalIfGiven(status, query.status),
    equalIfGiven(planId, query.planId),
  );
  const ordered = db
    .select({ ...holderColumns, membership: memberships, status })
    .from(memberships)
    .innerJoin(users, eq(users.id, userId))
    .where(wanted)
    .orderBy(desc(userId));
  const [rows, total] = await Promise.all([
    onePage(ordered.$dynamic(), query),
    db.$count(memberships, wanted),
  ]);
  const items = rows.map((row) => ({
    ...holderReply(row),
    ...snapshotOf(row.membership),
    status: row.status,
  }));
  return { items, total };
}

async function listAdjustments(db: Database, { params, query }: Asked<typeof ListMembershipAdjustments>) {
  const changes = await readChanges(db, changesOf("membership_adjustment", "membership", params.id), query);
  return {
    items: changes.map(({ action, reason, actor, createdAt, before, after }) => ({
      ...{ action, reason, createdAt },
      admin: actor,
      beforeSnapshot: before ?? {},
      afterSnapshot: after,
    })),
  };
}

/** Unlike a purchase, it gives no stock. */
async function adjustMembership(tx: Tx, { user, params, body }: Adjusting) {
  const membership = await lockHolder(tx, params.id);
  const { userId, revision } = membership;
  // Of two administrators who both saw revision 4, the first to get the lock moves it to 5, and
  // the other, still sending 4, is refused instead of overwriting.
  if (revision !== body.expectedRevision) {
    throw new Refusal("MEMBERSHIP_VERSION_CONFLICT", "会员状态已变化，请核对后重新调整");
  }
  const changes = await changesFor(tx, membership, body);
  await changeMembership(tx, membership, changes);
  // Put together from the old row, the changes and a revision one higher, not read back. It is
  // true only as long as changeMembership raises the revision by exactly one.
  const after = snapshotOf({ ...membership, ...changes, revision: revision + 1 });
  const about = { entityType: "membership", entityId: userId } as const;
  await record(tx, {
    source: "membership_adjustment",
    action: body.action,
    ...about,
    actorId: user.id,
    reason: body.reason,
    detail: { planId: after.planId },
    before: snapshotOf(membership),
    after,
  });
  const until = `有效期至${beijingTime(changes.expiresAt)}`;
  const outcome = {
    extend: `会员已延长，${until}`,
    set_plan: `会员档位已更正，${until}`,
    expire: "会员已提前结束",
  };
  const notice = { title: "会员已调整", body: `${outcome[body.action]}。` };
  await notifyUser(tx, userId, { type: "membership", ...notice, ...about });
  return {};
}

/**
 * Returns only the columns that change and writes nothing itself; what it leaves out keeps its old
 * value, so an extension touches neither plan nor benefits.
 */
async function changesFor(tx: Tx, { expiresAt }: Membership, body: Adjusting["body"]) {
  const now = clock.now();
  if (body.action === "expire") {
    // An expiry already past is refused as well, else ending the membership again would move its
    // end forward to now.
    if (!expiresAt || expiresAt <= now) throw conflict("该用户没有生效中的会员");
    return { expiresAt: now };
  }
  if (body.action === "extend") {
    if (body.days < 1 || body.days > MOST_DAYS) throw invalid(`延长天数须为1至${MOST_DAYS}`);
    if (!expiresAt) throw conflict("该用户从未开通会员，请使用纠正档位");
    // Only a missing expiry is refused above, so an expired membership can be extended too. Both
    // the old expiry and now are passed on for that case.
    return { expiresAt: expiryAfterPurchase(expiresAt, body.days, now) };
  }
  const { planId } = body;
  const productId = productIdOf(planId);
  const product = await configuration<ConfiguredProduct>(tx, "product", productId);
  const benefits = await configuration<BenefitSnapshot>(tx, "membership_benefit", planId);
  if (!product?.enabled || !benefits) throw invalid("目标档位不存在或已停用");
  // Refuses unreadable text before the comparisons: an invalid date compares as false with
  // everything and would pass both of them.
  const end = instantOf(body.expiresAt);
  if (end <= now) throw invalid("到期时间必须晚于当前时间");
  // Extended or renewed from the year 9999, it could not be stored.
  if (end.getUTCFullYear() > now.getUTCFullYear() + 100) throw invalid("到期时间不能晚于100年后");
  // A correction replaces the term instead of adding to it: it starts now, ends at the given time
  // and takes the benefits as configured at this moment.
  return { planId, productId, benefits, startsAt: now, expiresAt: end };
}
