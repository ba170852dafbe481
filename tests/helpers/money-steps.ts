/*
 * Steps around payees, withdrawals and the wallet. Bindings are written straight into the
 * database, while decisions go through the server's own endpoints as the sample administrator.
 * Both sides need the same settings, because the name is encrypted here and has to be readable
 * there.
 */
import type { Page } from "@playwright/test";
import { replaceBinding } from "../../server/account/payout-bindings";
import { encrypt } from "../../server/base/secrets";
import type { Database } from "../../server/database/connection";
import { phones } from "../../server/starting-data/sample";
import { journeySettings } from "./database";
import { openTab } from "./journey";
import { newPhone, type Person, personAt } from "./people";

const settings = journeySettings();
export const verified = { realNameEnc: encrypt("林小满", settings) };

export async function bindPayee(db: Database, { session }: Person, type: "alipay" | "wechat") {
  // A fresh account number for each binding keeps journeys from sharing a payee.
  const payee = { type, status: "verified", account: newPhone() } as const;
  return (await db.transaction((tx) => replaceBinding(tx, session.user.id, payee, settings))).id;
}

export const bindAlipay = (db: Database, person: Person) => bindPayee(db, person, "alipay");

export async function openMine(page: Page) {
  await openTab(page, "我的");
  return page;
}

export const field = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });

export const records = (page: Page) => page.locator("[data-wallet-records]");

/** The administrator's word on what the person has asked for last. */
export async function decide(
  page: Page,
  what: "bindings" | "withdrawals",
  { session }: Person,
  decision: object,
) {
  // The server's address is taken from the page, which must therefore have the app open already.
  const administrator = await personAt(new URL(page.url()).origin, phones.administrator);
  // Only the first 200 pending requests are searched.
  const { items } = await administrator.get(`/admin/${what}?status=pending&limit=200`);
  const { publicId } = session.user;
  // Takes the first match in the server's order; with nothing pending for this person, the
  // destructuring throws.
  const { id } = items.find(({ user }: { user: { publicId: string } }) => user.publicId === publicId);
  await administrator.post(`/admin/${what}/${id}/review`, decision);
}
