/*
 * Plays the account side of the server for one sample user. His record is read from storage on
 * first use, kept in memory and written back by `saveAccount`, which also refreshes the shared
 * `sampleUser`. The session and the sign-in answers hold that same object, so they follow a
 * changed name or phone without being rebuilt. Replies carry the phone masked, though the record
 * holds it in full.
 */
import type { AuthUser, LogIn, NotificationPreferences, ReadOwnUser } from "../../contract/account";
import type { Id } from "../../contract/common";
import type { Reply } from "../../contract/endpoint";
import type {
  ChangeProfile,
  ListBindings,
  Profile,
  ReadProfile,
  VerifyRealName,
} from "../../contract/profile";
import { addHours } from "../../rules/deadlines";
import { maskAccount, maskName } from "../../rules/masks";
import { nicknameFault } from "../../rules/nicknames";
import { defaultPreferences } from "../../rules/preferences";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { saveSession } from "../client/session";
import { type Kept, keep, readKept } from "./kept";
import { sampleWallet, type Wallet } from "./sample-wallet";

/** The sample user with whom the app opens when it runs without a server. */
export const sampleUser: AuthUser = {
  id: "582168" as Id<"user">,
  publicId: "582168",
  displayName: "榕帆用户_5821",
  phone: "138****5821",
  role: "user",
  membership: { active: false, planId: "free", expiresAt: null },
};

const session = { token: "demonstration", user: sampleUser };

/**
 * The stored name and phone go into `sampleUser` first, as the session saved next contains it.
 */
export function signInSampleUser() {
  showInSession();
  saveSession(session);
}

export const accountAnswers = {
  // Whoever has signed out comes back with any password.
  "POST /auth/login": (): Reply<typeof LogIn> => session,
  "POST /auth/logout": () => ({}),
  "GET /auth/me": (): Reply<typeof ReadOwnUser> => ({ user: sampleUser }),
  "GET /profile": (): Reply<typeof ReadProfile> => ({ profile: profile() }),
  "PATCH /profile": changeProfile,
  "POST /profile/real-name": verifyAnybody,
  "GET /profile/bindings": listBindings,
};

/** All that is stored of the sample user himself. */
interface AccountRecord {
  displayName: string;
  avatarUrl: string;
  phone: string;
  /** Empty until he is verified */
  realNameMasked: string;
  alipayMasked: string;
  createdAt: string;
  preferences: NotificationPreferences;
  wallet: Wallet;
}

const KEY = "korvel-mine-config-v1";
const kept: Kept<AccountRecord> = {};

/**
 * The same object is returned on every call, so callers may change it in place and then call
 * `saveAccount`.
 */
export function accountRecord(): AccountRecord {
  if (kept.record) return kept.record;
  const stored = readKept(KEY, kept) as AccountRecord | null;
  // Stored fields win over the defaults, and a field that an older record lacks keeps its default.
  // Without a list of withdrawals in its wallet the stored record is ignored as a whole, since
  // spreading `false` adds nothing.
  kept.record = {
    displayName: sampleUser.displayName,
    avatarUrl: "./avatars/1.svg",
    phone: "13800005821",
    realNameMasked: "",
    alipayMasked: sampleUser.phone,
    // Still a newcomer on the first visit
    createdAt: addHours(new Date(), -125).toISOString(),
    preferences: defaultPreferences,
    wallet: sampleWallet(),
    ...(Array.isArray(stored?.wallet?.withdrawals) && stored),
  };
  return kept.record;
}

/**
 * Called without changes, it stores what was altered in the record itself.
 */
export function saveAccount(changes: Partial<AccountRecord> = {}) {
  keep(KEY, Object.assign(accountRecord(), changes));
  showInSession();
}

/**
 * Changes the object in place: a new one would leave `session` with the old name.
 */
function showInSession() {
  const { displayName, phone } = accountRecord();
  Object.assign(sampleUser, { displayName, phone: maskAccount(phone) });
}

function profile(): Profile {
  const { displayName, avatarUrl, phone, realNameMasked, createdAt } = accountRecord();
  // An empty `realNameMasked` is what marks the user as unverified, here and for the payout in
  // `listBindings`.
  return {
    displayName,
    avatarUrl,
    publicId: sampleUser.publicId,
    phoneMasked: maskAccount(phone),
    realNameStatus: realNameMasked ? "verified" : "unverified",
    realNameMasked,
    realNameReason: "",
    createdAt,
  };
}

function changeProfile({ body }: SimulatedRequest<typeof ChangeProfile>): Reply<typeof ChangeProfile> {
  const fault = body.displayName && nicknameFault(body.displayName);
  // Thrown before anything is saved, so a refused nickname leaves the record as it was.
  if (fault) throw refusal(fault);
  saveAccount(body);
  return { profile: profile() };
}

/** Of what was typed, only the masked name and account are stored. */
function verifyAnybody({
  body: { name, alipayAccount },
}: SimulatedRequest<typeof VerifyRealName>): Reply<typeof VerifyRealName> {
  // Without an Alipay account the key is left out, and the account masked earlier stays.
  saveAccount({
    realNameMasked: maskName(name),
    ...(alipayAccount && { alipayMasked: maskAccount(alipayAccount) }),
  });
  return { verification: { id: newId(), status: "verified" } };
}

const WECHAT_NAME = "榕帆用户_5821";

/** Each binding has its type for an id. */
function listBindings(): Reply<typeof ListBindings> {
  const bound = (type: "alipay" | "wechat", accountMasked: string) =>
    ({ id: type as Id<"binding">, type, status: "verified", accountMasked, reason: "" }) as const;
  return {
    items: [
      bound("alipay", accountRecord().alipayMasked),
      {
        ...bound("wechat", WECHAT_NAME),
        nickname: WECHAT_NAME,
        externalRealNameStatus: "unverified",
        payoutEligible: accountRecord().realNameMasked !== "",
      },
    ],
  };
}
