/*
 * Gives anyone, signed in or not, the switches read from the database together with a few of the
 * server's own settings.
 */
import { ReadSystemConfig } from "../../contract/account";
import type { Database } from "../database/connection";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { read } from "../http/transact";
import { systemSettings } from "../records/configuration";

export const systemConfigRoutes: Routes = async (app) => {
  answer(app, ReadSystemConfig, read(readConfig), anyone);
};

/**
 * The three settings are picked by name, so a new one does not reach visitors until it is added
 * here.
 */
async function readConfig(
  db: Database,
  { settings: { company, icpNumber, wechatPayouts } }: Asked<typeof ReadSystemConfig, Visitor>,
) {
  const switches = await systemSettings(db);
  return { settings: { ...switches, wechatPayoutsEnabled: wechatPayouts }, company, icpNumber };
}
