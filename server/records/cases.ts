/*
 * Locks a case and writes changes to it, both in the caller's transaction, which holds the lock
 * until it ends.
 */
import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { cases } from "../database/schema";

export type Case = typeof cases.$inferSelect;

/**
 * The id of a case of another type counts as not found.
 */
export async function lockCase(tx: Tx, type: Case["type"], id: Id<"case">, missing?: string): Promise<Case> {
  const [found] = await tx
    .select()
    .from(cases)
    .where(and(eq(cases.id, id), eq(cases.type, type)))
    .for("no key update");
  if (!found) throw notFound(missing);
  return found;
}

export function updateCase(tx: Tx, { id }: Case, changes: Partial<Case>): Promise<Case> {
  // `changes` is spread last, so an `updatedAt` in it wins over the clock.
  return only(
    tx
      .update(cases)
      .set({ updatedAt: clock.now(), ...changes })
      .where(eq(cases.id, id))
      .returning(),
  );
}
