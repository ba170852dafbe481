import { inArray, type SQL } from "drizzle-orm";
import type { Tx } from "../database/connection";
import { deletions } from "../database/schema";

/** Of a request for an account's deletion that may still be carried out */
export const isOpenDeletion = inArray(deletions.status, ["pending", "blocked"]);

export const withdrawDeletions = (tx: Tx, which: SQL | undefined) =>
  tx.update(deletions).set({ status: "cancelled", blockers: [] }).where(which).returning();
