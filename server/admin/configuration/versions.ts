import { and, asc, desc, eq, gt, lte, type SQL } from "drizzle-orm";
import type { Id } from "../../../contract/common";
import { clock } from "../../base/clock";
import type { Database, Tx } from "../../database/connection";
import { type audit, versions } from "../../database/schema";
import { record } from "../../records/audit";
import { instantOf } from "../list-parts";

type Row = typeof versions.$inferSelect;

export async function latestVersion<Data>(db: Database | Tx, type: string, key = "") {
  const [latest] = await db
    .select()
    .from(versions)
    .where(and(eq(versions.type, type), eq(versions.key, key)))
    .orderBy(desc(versions.version))
    .limit(1);
  return latest && { ...latest, data: latest.data as Data };
}

/** A time that has passed means at once: what was in force until now stays what it was. */
export function timesOf(wished?: string): Pick<Row, "createdAt" | "effectiveAt"> {
  const createdAt = clock.now();
  const isAhead = wished && instantOf(wished) > createdAt;
  return { createdAt, effectiveAt: isAhead ? instantOf(wished) : createdAt };
}

const plannedTime = ({ createdAt, effectiveAt }: ReturnType<typeof timesOf>) =>
  effectiveAt > createdAt ? effectiveAt.toISOString() : null;

type NewVersion = Omit<Row, "reason" | "actorId"> & { actorId: Id<"user">; reason?: string };

/** The detail of a version's audit entry */
export interface VersionDetail {
  configVersion: number;
  effectiveAt: string | null;
}

/**
 * Nothing is locked: of two who save the same number one fails on the key, is tried again, and then finds that
 * the version he saw is no longer the latest.
 */
export async function addVersion(
  tx: Tx,
  row: NewVersion,
  change: Pick<typeof audit.$inferInsert, "before" | "after">,
) {
  const { type, key, version, actorId, reason = "" } = row;
  await tx.insert(versions).values(row);
  await record(tx, {
    source: "configuration",
    action: `${type}-${version === 1 ? "create" : "update"}`,
    entityType: type,
    entityId: key || type,
    actorId,
    reason,
    detail: { configVersion: version, effectiveAt: plannedTime(row) } satisfies VersionDetail,
    ...change,
  });
}

/** Of every key of a type: the newest version, the one in force, and those that will be. */
export async function readVersioned<Data>(db: Database, type: string) {
  const { key, version, effectiveAt } = versions;
  const now = clock.now();
  const isOfType = eq(versions.type, type);
  const highestOfEach = (among?: SQL) =>
    db.selectDistinctOn([key]).from(versions).where(and(isOfType, among)).orderBy(asc(key), desc(version));
  const [latest, current, planned] = await Promise.all([
    highestOfEach(),
    highestOfEach(lte(effectiveAt, now)),
    db
      .select()
      .from(versions)
      .where(and(isOfType, gt(effectiveAt, now)))
      .orderBy(asc(effectiveAt)),
  ]);
  const isOvertaken = (plan: Row) =>
    [...current, ...planned].some(
      (row) => row.key === plan.key && row.version > plan.version && row.effectiveAt <= plan.effectiveAt,
    );
  const scheduled = planned.filter((plan) => !isOvertaken(plan));
  const shown = (row: Row) => ({ ...(row.data as Data), effectiveAt: plannedTime(row) });
  return latest.map((newest) => {
    const own = (rows: Row[]) => rows.filter((row) => row.key === newest.key).map(shown);
    const [inForce] = own(current);
    return {
      id: newest.key,
      latest: shown(newest),
      ...(inForce && { current: inForce }),
      scheduled: own(scheduled),
    };
  });
}
