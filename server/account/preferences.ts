import { eq } from "drizzle-orm";
import { ReadPreferences, ReplacePreferences } from "../../contract/account";
import { quietHoursFault } from "../../rules/preferences";
import { invalid } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { findUser } from "../records/users";

export const preferenceRoutes: Routes = async (app) => {
  answer(app, ReadPreferences, read(readPreferences));
  answer(app, ReplacePreferences, transact(replacePreferences));
};

async function readPreferences(db: Database, { user }: Asked<typeof ReadPreferences>) {
  const { preferences } = await findUser(db, user.id);
  return { preferences };
}

async function replacePreferences(tx: Tx, { user, body }: Asked<typeof ReplacePreferences>) {
  const fault = quietHoursFault(body);
  if (fault) throw invalid(fault);
  if (!isTimeZone(body.timezone)) throw invalid("时区无法识别");
  const { inAppEnabled, smsEnabled, securitySmsEnabled, quietHoursStart, quietHoursEnd, timezone } = body;
  // Asks for the password, because with a stolen token alone somebody could silence the warning about a new payee.
  const { preferences: before } = await findUser(tx, user.id);
  if (before.securitySmsEnabled && !securitySmsEnabled) {
    checkRecentSignIn(user, QUARTER_HOUR, "关闭安全提醒短信");
  }
  const preferences = {
    inAppEnabled,
    smsEnabled,
    securitySmsEnabled,
    quietHoursStart,
    quietHoursEnd,
    timezone,
  };
  await tx.update(users).set({ preferences }).where(eq(users.id, user.id));
  return { preferences };
}

function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat("en", { timeZone }));
  } catch {
    return false;
  }
}
