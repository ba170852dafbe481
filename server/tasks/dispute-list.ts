import { and, count, desc, eq, inArray, sql } from "drizzle-orm";
import type { ListDisputes } from "../../contract/disputes";
import type { Asked } from "../asked";
import type { Database } from "../database/connection";
import { cases } from "../database/schema";
import { invalid } from "../refusal";
import { disputeReply, isAccused, isParty, readDisputes } from "./dispute-reply";

const A_PAGE = 100;

const isRunning = sql<boolean>`(${cases.decidedAt} IS NULL)`;

/** The viewer's cases: the running ones first, each kind newest first. */
export async function listDisputes(db: Database, { user, query, origin }: Asked<typeof ListDisputes>) {
  const { direction = "all", before } = query;
  const which = { all: isParty(user.id), sent: eq(cases.userId, user.id), involved: isAccused(user.id) };
  const isDispute = eq(cases.type, "order_dispute");
  const places = await db
    .select({ id: cases.id, isRunning })
    .from(cases)
    .where(and(isDispute, which[direction], before ? after(before) : undefined))
    .orderBy(desc(isRunning), desc(cases.id))
    .limit(A_PAGE + 1);
  const ids = places.slice(0, A_PAGE).map(({ id }) => id);
  const rows = await readDisputes(db, inArray(cases.id, ids));
  rows.sort((a, b) => ids.indexOf(a.dispute.id) - ids.indexOf(b.dispute.id));
  const [counts = { involved: 0, sent: 0 }] = await db
    .select({
      involved: count(sql`nullif(${which.involved}, false)`),
      sent: count(sql`nullif(${which.sent}, false)`),
    })
    .from(cases)
    .where(and(isDispute, which.all));
  const last = places[A_PAGE] && places[A_PAGE - 1];
  return {
    items: rows.map((row) => disputeReply(row, user.id, origin)),
    nextBefore: last ? `${last.isRunning}_${last.id}` : null,
    counts,
  };
}

function after(cursor: string) {
  const [, wasRunning, id] = /^(true|false)_([\da-f-]{36})$/.exec(cursor) ?? [];
  if (!id) throw invalid("列表已变化，请刷新后重试");
  return sql`(${isRunning}, ${cases.id}) < (${wasRunning}::boolean, ${id}::uuid)`;
}
