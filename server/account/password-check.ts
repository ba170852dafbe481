import { eq } from "drizzle-orm";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { users } from "../database/schema";
import type { AnyAsked } from "../http/asked";
import { checkAttempts, countAttempt, crowdedNetwork, endOfToday, forgetAttempts } from "../http/attempts";
import { howTyped } from "../http/own-line";
import { findUser, lockUser } from "../records/users";
import { inAccountsTurn, inStrangersTurn, isPassword } from "./passwords";
import { howDeviceIsKnown } from "./sessions";

type From = Pick<AnyAsked, "networkAddress" | "deviceId" | "settings">;

/** An account as it was when its password was compared */
export type Checked = Pick<typeof users.$inferSelect, "id" | "passwordHash">;

/** Comparing with it takes as long as with a real one, so that the time does not tell who has an account. */
const nobodysPassword = `${Buffer.alloc(16).toString("base64")}:${Buffer.alloc(32).toString("base64")}`;

const incorrect = () => new Refusal("PASSWORD_INCORRECT", "当前密码不正确", { status: 400 });

/** Compares a password outside any transaction. The write that follows begins with `lockChecked`. */
export async function checkPassword(
  db: Database,
  { phone, password }: { phone: string; password: string },
  from: From,
  refusal = incorrect,
  typed: ReturnType<typeof howTyped> = null,
): Promise<Checked> {
  const { settings, networkAddress } = from;
  const how = typed ?? (await howDeviceIsKnown(db, phone, from));
  const known = how === "before" || how === "home before" ? null : how;
  const { ofAny, ofBoth, ofWrong, ofAddress, ofAccount } = limitsOf(phone, networkAddress, known);
  // Whoever has just reset his password is no stranger on his own phone, whatever his neighbours type.
  const wider = known ? [ofWrong] : how ? [ofWrong, ofAccount] : [ofWrong, ofAddress, ofAccount];
  // Attempts are counted within the turn: many right passwords at once must not look like many guesses.
  return known ? inAccountsTurn(ofAny.what, compare) : inStrangersTurn(networkAddress, ofAny.what, compare);

  async function compare() {
    const account = await db.query.users.findFirst({
      columns: { id: true, passwordHash: true },
      where: eq(users.phone, phone),
    });
    await inTransaction(db, async (tx) => {
      for (const limit of [ofAny, ofBoth]) await countAttempt(tx, limit.what, limit, settings);
      for (const limit of wider) await checkAttempts(tx, limit.what, limit, settings);
    });
    const fits = await isPassword(password, account?.passwordHash || nobodysPassword);
    await inTransaction(db, async (tx) => {
      if (fits) await forgetAttempts(tx, ofBoth.what, settings);
      else for (const limit of wider) await countAttempt(tx, limit.what, limit, settings);
    });
    if (!fits || !account) throw refusal();
    return account;
  }
}

/**
 * The same for whoever is signed in. An app into which this very password was typed before has a count of its own:
 * guesses with a copy of its token and device id would keep its owner from ending that session.
 */
export async function checkOwnPassword(db: Database, asked: AnyAsked, password: string): Promise<Checked> {
  const { phone } = await findUser(db, asked.user.id);
  return checkPassword(db, { phone: phone ?? "", password }, asked, incorrect, howTyped(asked.user));
}

/** The account, unless its password was replaced while the old one was being compared. */
export async function lockChecked(tx: Tx, { id, passwordHash }: Checked, refusal = incorrect) {
  const account = await lockUser(tx, id);
  if (account.passwordHash !== passwordHash) throw refusal();
  return account;
}

/** Whoever has set a new password need not wait for the wrong ones before it. */
export async function forgetWrongPasswords(tx: Tx, phone: string, { networkAddress, settings }: From) {
  for (const known of [null, "home", "away", "near", "proved"] as const) {
    const { ofAny, ofBoth, ofWrong, ofAccount } = limitsOf(phone, networkAddress, known);
    for (const { what } of [ofAny, ofBoth, ofWrong, ofAccount]) await forgetAttempts(tx, what, settings);
  }
}

/**
 * How many passwords are compared: `ofAny` counts all, the others the wrong ones. The known devices of an account
 * count together, and apart from their neighbours: those at home, and those away, where a copied id may be used.
 */
function limitsOf(phone: string, networkAddress: string, known: "home" | "away" | "near" | "proved" | null) {
  const asker = known ?? networkAddress;
  const quarterHour = {
    until: addMinutes(clock.now(), 15),
    refusal: (seconds: number) => `密码错误次数过多，请${Math.ceil(seconds / 60)}分钟后再试`,
  };
  return {
    // Right passwords cost as much as wrong ones.
    ofAny: {
      what: `sign-in:${phone}:${asker}`,
      count: 200,
      until: quarterHour.until,
      refusal: (seconds: number) => `操作过于频繁，请${Math.ceil(seconds / 60)}分钟后再试`,
    },
    ofBoth: { what: `password:${phone}:${asker}`, count: 10, ...quarterHour },
    // A right password clears the count before, also for whoever guesses beside its owner.
    ofWrong: { what: `wrong-password:${phone}:${asker}`, count: 15, ...quarterHour },
    // An address could try the same few passwords with every number there is.
    ofAddress: {
      ...quarterHour,
      what: `passwords:${networkAddress}`,
      count: 200,
      refusal: crowdedNetwork("输错密码"),
    },
    // Many addresses could try one number. They cannot shut its owner out, whose devices are known.
    ofAccount: {
      what: `password-day:${phone}`,
      count: 100,
      until: endOfToday(),
      refusal: () => "今日密码错误次数过多，请使用常用设备登录或重置密码",
    },
  };
}
