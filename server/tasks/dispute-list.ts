/*
 * Lists a user's order disputes page by page, with totals for both directions. One query picks the
 * ids of a page in order, a second loads those cases in full, and a third counts.
 */
import { and, count, desc, eq, inArray, sql } from "drizzle-orm";
import type { ListDisputes } from "../../contract/disputes";
import type { Database } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { cases } from "../database/schema";
import type { Asked } from "../http/asked";
import { disputeReply, isAccused, isParty, readDisputes } from "./dispute-reply";

const A_PAGE = 100;

/** 1 while a case runs, then 0 */
const running = sql<number>`(${cases.decidedAt} IS NULL)::int`;

/** The viewer's cases: the running ones first, each kind newest first. */
export async function listDisputes(db: Database, { user, query, origin }: Asked<typeof ListDisputes>) {
  const { direction = "all", before } = query;
  const which = { all: isParty(user.id), sent: eq(cases.userId, user.id), involved: isAccused(user.id) };
  const isDispute = eq(cases.type, "order_dispute");
  const places = await db
    .select({ id: cases.id, running })
    .from(cases)
    .where(and(isDispute, which[direction], before ? after(before) : undefined))
    .orderBy(desc(running), desc(cases.id))
    .limit(A_PAGE + 1);
  // The one row beyond A_PAGE shows whether another page follows.
  const page = cutPage(places, A_PAGE, ({ running, id }) => [running, id]);
  const ids = page.rows.map(({ id }) => id);
  const rows = await readDisputes(db, inArray(cases.id, ids));
  // readDisputes sorts by id alone, which would mix running and closed cases.
  rows.sort((a, b) => ids.indexOf(a.dispute.id) - ids.indexOf(b.dispute.id));
  // Counts ignore the chosen direction and the page. nullif turns false into null, which count
  // skips.
  const [counts = { involved: 0, sent: 0 }] = await db
    .select({
      involved: count(sql`nullif(${which.involved}, false)`),
      sent: count(sql`nullif(${which.sent}, false)`),
    })
    .from(cases)
    .where(and(isDispute, which.all));
  return {
    items: rows.map((row) => disputeReply(row, user.id, origin)),
    nextBefore: page.nextBefore,
    counts,
  };
}

function after(before: string) {
  const last = keysBefore(before, "running");
  // Compares as a pair, matching the sort: after (1, x) come running cases with a smaller id, then
  // those with 0.
  return sql`(${running}, ${cases.id}) < (${last.running}::bigint, ${last.id}::uuid)`;
}
