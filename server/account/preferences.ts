/*
 * Reads and saves the notification preferences kept on the user's row. A change is laid over the
 * stored preferences, checked as a whole and written back in one transaction. Switching the
 * security SMS off also takes a recent sign-in and no fresh reset, and sends a last warning before
 * the write.
 */
import { eq } from "drizzle-orm";
import { ChangePreferences, ReadPreferences } from "../../contract/account";
import { quietHoursFault } from "../../rules/preferences";
import { invalid } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { notifyUser } from "../records/notices";
import { findUser, lockUser } from "../records/users";

export const preferenceRoutes: Routes = async (app) => {
  answer(app, ReadPreferences, read(readPreferences));
  answer(app, ChangePreferences, transact(changePreferences));
};

async function readPreferences(db: Database, { user }: Asked<typeof ReadPreferences>) {
  const { preferences } = await findUser(db, user.id);
  return { preferences };
}

async function changePreferences(tx: Tx, { user, body }: Asked<typeof ChangePreferences>) {
  const { preferences: before } = await lockUser(tx, user.id);
  // Fields may come under `changes` or directly in the body; those left out keep their stored
  // value. Naming all six here also keeps any other key of the body out of the database.
  const { inAppEnabled, smsEnabled, securitySmsEnabled, quietHoursStart, quietHoursEnd, timezone } = {
    ...before,
    ...(body.changes ?? body),
  };
  const preferences = {
    inAppEnabled,
    smsEnabled,
    securitySmsEnabled,
    quietHoursStart,
    quietHoursEnd,
    timezone,
  };
  // Checked after merging, because a request with only a new start must fit the end that is
  // already stored.
  const fault = quietHoursFault(preferences);
  if (fault) throw invalid(fault);
  if (!isTimeZone(timezone)) throw invalid("时区无法识别");
  // Asks for the password, because with a stolen token alone somebody could silence the warning about a new payee.
  if (before.securitySmsEnabled && !securitySmsEnabled) {
    checkRecentSignIn(user, QUARTER_HOUR, "关闭账号安全短信");
    await checkNotJustReset(tx, user.id, "关闭账号安全短信");
    // Before they are off, so that this one still goes out: whoever has the password too could act unseen from now on.
    await notifyUser(tx, user.id, {
      type: "security",
      severity: "warning",
      title: "账号安全短信已关闭",
      body: "账号安全短信已关闭，更换收款账户等提醒只在应用内显示。如非本人操作，请立即修改密码，并在通知设置中重新开启。",
      alsoBySms: "账号安全短信已关闭",
    });
  }
  await tx.update(users).set({ preferences }).where(eq(users.id, user.id));
  return { preferences };
}

function isTimeZone(timeZone: string): boolean {
  try {
    // `Intl` throws a RangeError for a zone it does not know, so "Asia/Nowhere" ends in the catch.
    // The object itself is always truthy.
    return Boolean(new Intl.DateTimeFormat("en", { timeZone }));
  } catch {
    return false;
  }
}
