import { and, eq, inArray, ne, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { caseStatements, cases } from "../database/schema";

// What a copy hands out as the user's own is what a deletion takes away.

/** Reports, disputes and appeals that the user has written. The reason of a takedown is the platform's. */
export const openedBy = (userId: Id<"user">) =>
  and(eq(cases.userId, userId), ne(cases.type, "task_violation"));

export const disputedWith = (userId: Id<"user">) =>
  and(eq(cases.targetId, userId), eq(cases.type, "order_dispute"));

/** Only in the dispute of an order does somebody else speak too: its publisher. */
export function statedBy(tx: Tx, userId: Id<"user">) {
  const asPublisher = sql`${cases.type} = 'order_dispute' AND ${caseStatements.side} = 'publisher'`;
  const own = tx
    .select({ id: caseStatements.id })
    .from(caseStatements)
    .innerJoin(cases, eq(cases.id, caseStatements.caseId))
    .where(
      and(
        or(eq(cases.userId, userId), disputedWith(userId)),
        sql`CASE WHEN ${asPublisher} THEN ${cases.targetId} ELSE ${cases.userId} END = ${userId}`,
      ),
    );
  return inArray(caseStatements.id, own);
}
