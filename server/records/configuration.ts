import assert from "node:assert";
import { and, desc, eq, lte, type Placeholder } from "drizzle-orm";
import type { SystemSettings } from "../../contract/account";
import { type Switch, switches } from "../../rules/switches";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { versions } from "../database/schema";

/**
 * Everything configured is kept in versions. In force is the highest version whose time has come, so that a later
 * save overtakes a plan that it corrects.
 */
export async function configuration<Value>(db: Database | Tx, type: string, key = ""): Promise<Value | null> {
  const [found] = await versionInForce(db, type, key);
  return (found?.data as Value | undefined) ?? null;
}

export function versionInForce(
  db: Database | Tx,
  type: string,
  key: string,
  now: Date | Placeholder = clock.now(),
) {
  return db
    .select({ data: versions.data })
    .from(versions)
    .where(and(eq(versions.type, type), eq(versions.key, key), lte(versions.effectiveAt, now)))
    .orderBy(desc(versions.version))
    .limit(1);
}

/** What a server has from its start, because the starting data hold a first version of it. */
export async function configured<Value>(db: Database | Tx, type: string): Promise<Value> {
  const value = await configuration<Value>(db, type);
  assert(value !== null, `no ${type} in the starting data`);
  return value;
}

/** All keys of a type, each in the version in force. */
export async function configurations<Value>(db: Database | Tx, type: string): Promise<Map<string, Value>> {
  const rows = await db
    .selectDistinctOn([versions.key], { key: versions.key, data: versions.data })
    .from(versions)
    .where(and(eq(versions.type, type), lte(versions.effectiveAt, clock.now())))
    .orderBy(versions.key, desc(versions.version));
  return new Map(rows.map(({ key, data }) => [key, data as Value]));
}

export function systemSettings(db: Database | Tx): Promise<SystemSettings> {
  return configured(db, "system_config");
}

/** Refuses a write that the platform has switched off. */
export async function checkSwitch(db: Database | Tx, name: Switch) {
  const settings = await systemSettings(db);
  if (settings[name] === false) throw switchedOff(name);
}

export const switchedOff = (name: Switch) =>
  new Refusal(switches[name].code, switches[name].message, { status: 503 });
