import { ReadSystemConfig, type SystemSettings } from "../../contract/account";
import { type Switch, switches } from "../../rules/switches";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import { configured } from "../configuration";
import type { Database, Tx } from "../database/connection";
import { Refusal } from "../refusal";
import { read } from "../transact";

export const systemConfigRoutes: Routes = async (app) => {
  answer(app, ReadSystemConfig, read(readConfig), {
    ...anyone,
    // The app asks right before a guarded write: an older answer would let it through.
    onRequest: async (_request, reply) => void reply.header("Cache-Control", "no-store"),
  });
};

async function readConfig(db: Database, _asked: Asked<typeof ReadSystemConfig, Visitor>) {
  return { settings: await systemSettings(db) };
}

function systemSettings(db: Database | Tx): Promise<SystemSettings> {
  return configured(db, "system_config");
}

/** Refuses a write that the platform has switched off. */
export async function checkSwitch(db: Database | Tx, name: Switch) {
  const settings = await systemSettings(db);
  if (settings[name] !== false) return;
  throw new Refusal(switches[name].code, switches[name].message, { status: 503 });
}
