/*
 * Shows administrators the system settings, takes their changes and lists past changes. The
 * settings have no row that is updated: the highest version of one type is current, and a save
 * appends the next. Saving goes through addVersion, which also writes the audit entry that the
 * list of changes is read from.
 */
import assert from "node:assert";
import type { SystemSettings } from "../../../contract/account";
import {
  ListConfigurationChanges,
  ReadConfiguration,
  SaveConfiguration,
} from "../../../contract/admin/system";
import { Refusal } from "../../base/refusal";
import type { Database, Tx } from "../../database/connection";
import { audit } from "../../database/schema";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read, transact } from "../../http/transact";
import { changesOf, readChanges } from "../audit-timeline";
import { pagingOf } from "../list-parts";
import { addVersion, latestVersion, timesOf, type VersionDetail } from "./versions";

export const systemEditingRoutes: Routes = async (app) => {
  answer(app, ReadConfiguration, read(readConfiguration), administrator);
  answer(app, ListConfigurationChanges, read(listChanges), administrator);
  answer(app, SaveConfiguration, transact(saveConfiguration), administrator);
};

const TYPE = "system_config";

/**
 * Reading and saving both rest on a first version being there already; with none, the assertion
 * fails and there is nothing to fall back on.
 */
async function currentVersion(db: Database | Tx) {
  const current = await latestVersion<SystemSettings>(db, TYPE);
  assert(current, "no system configuration in the starting data");
  return current;
}

async function readConfiguration(db: Database, { settings }: Asked<typeof ReadConfiguration>) {
  const { version, createdAt, data } = await currentVersion(db);
  const { sms, alipay, identity, wechat } = settings.outside;
  const state = (account: object | null, name: string) => ({
    configured: !!account,
    provider: account ? name : settings.production ? "" : "stand-in",
  });
  // Payouts are made by hand, so they count as configured without an account to look at.
  return {
    current: { version, createdAt: createdAt.toISOString(), settings: data },
    providers: {
      sms: state(sms, "阿里云"),
      payment: state(alipay, "支付宝"),
      payout: { configured: true, provider: `人工打款到支付宝${settings.wechatPayouts ? "或微信" : ""}` },
      realName: state(identity, "阿里云"),
      wechat: state(wechat, "微信服务号"),
    },
  };
}

async function listChanges(db: Database, { query }: Asked<typeof ListConfigurationChanges>) {
  const wanted = changesOf("configuration", TYPE);
  const [changes, total] = await Promise.all([
    readChanges<VersionDetail>(db, wanted, query),
    db.$count(audit, wanted),
  ]);
  // A save records just the settings it changed, so the keys of after are the changed fields.
  const items = changes.map((change) => ({
    ...change,
    before: change.before ?? {},
    changedFields: Object.keys(change.after),
  }));
  return { items, total, ...pagingOf(query) };
}

async function saveConfiguration(tx: Tx, { user, body }: Asked<typeof SaveConfiguration>) {
  const { version, data } = await currentVersion(tx);
  // Compared before the values are, so that nobody is told his settings are unchanged on the
  // strength of a version he has not seen.
  if (version !== body.expectedVersion) {
    throw new Refusal("SYSTEM_CONFIG_VERSION_CONFLICT", "配置已被其他管理员更新，请重新读取");
  }
  const old: Record<string, unknown> = data;
  // The comparison is by !==, which suits plain values; an object or array from a request would
  // count as changed even with equal contents.
  const changed = Object.entries(body.settings).filter(([name, value]) => value !== old[name]);
  if (changed.length === 0)
    throw new Refusal("SYSTEM_CONFIG_UNCHANGED", "提交内容与当前配置一致，没有创建新版本");
  // Settings missing from the request are carried over, so each version is complete in itself.
  // Changing one setting of version 7 stores version 8 with the others as they were.
  const next = { version: version + 1, data: { ...data, ...body.settings } };
  // The version row gets the whole settings, the audit entry the changed ones alone, with their
  // old and new values.
  await addVersion(
    tx,
    { type: TYPE, key: "", ...next, actorId: user.id, reason: body.reason, ...timesOf() },
    {
      before: Object.fromEntries(changed.map(([name]) => [name, old[name]])),
      after: Object.fromEntries(changed),
    },
  );
  return { duplicated: false };
}
