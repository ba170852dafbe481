import type { AuthUser, LogIn, ReadOwnUser } from "../../contract/account";
import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { Reply } from "../../contract/endpoint";
import type { ChangeProfile, ListBindings, Profile, ReadProfile } from "../../contract/profile";
import type {
  LedgerEntry,
  ListWithdrawals,
  ReadWallet,
  TopUp,
  TransferIncome,
  WalletType,
  Withdrawal,
} from "../../contract/wallet";
import { chinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { bountyWithdrawalFee, centsOfYuanText, yuanText } from "../../rules/money";
import { nicknameFault } from "../../rules/nicknames";
import { ApiError } from "../backend/api";
import { type Asked, newId, refusal } from "../backend/demonstration";
import { saveSession } from "../backend/session";
import { readStoredJson, store } from "../common/storage";

/** The sample user with whom the app opens when it runs without a server. */
export const sampleUser: AuthUser = {
  id: "582168" as Id<"user">,
  publicId: "582168",
  displayName: "榕帆用户_5821",
  phone: "138****5821",
  role: "user",
  membership: { active: false, planId: "free", expiresAt: null },
};

const profile: Profile = {
  displayName: sampleUser.displayName,
  avatarUrl: "./avatars/1.svg",
  publicId: sampleUser.publicId,
  phoneMasked: sampleUser.phone,
  realNameStatus: "unverified",
  realNameMasked: "",
  realNameReason: "",
  // Still a newcomer, whenever the app is opened
  createdAt: addHours(new Date(), -125).toISOString(),
};

const session = { token: "demonstration", user: sampleUser };

export function signInSampleUser() {
  saveSession(session);
}

export const accountAnswers = {
  // Whoever has signed out comes back with any password.
  "POST /auth/login": (): Reply<typeof LogIn> => session,
  "POST /auth/logout": () => ({}),
  "GET /auth/me": (): Reply<typeof ReadOwnUser> => ({ user: sampleUser }),
  "GET /profile": (): Reply<typeof ReadProfile> => ({ profile }),
  "PATCH /profile": changeProfile,
  "POST /profile/real-name": verifyAnybody,
  "GET /profile/bindings": (): Reply<typeof ListBindings> => ({
    items: [
      {
        id: newId<"binding">(),
        type: "alipay",
        status: "verified",
        accountMasked: sampleUser.phone,
        reason: "",
      },
      {
        id: newId<"binding">(),
        type: "wechat",
        status: "verified",
        accountMasked: sampleUser.displayName,
        reason: "",
        nickname: sampleUser.displayName,
        externalRealNameStatus: "unverified",
        payoutEligible: false,
      },
    ],
  }),
  "GET /wallet": readWallet,
  "GET /wallet/withdrawals": ({ query }: Asked<typeof ListWithdrawals>): Reply<typeof ListWithdrawals> => ({
    items: withdrawals().filter(({ walletType }) => walletType === (query.get("walletType") ?? walletType)),
    nextBefore: null,
  }),
  "POST /wallet/transfers/income-to-bounty": transfer,
  "POST /wallet/topups": topUp,
};

/** Lasts as long as the page. */
function changeProfile({ body }: Asked<typeof ChangeProfile>): Reply<typeof ChangeProfile> {
  const fault = body.displayName && nicknameFault(body.displayName);
  if (fault) throw refusal(fault);
  Object.assign(profile, body);
  sampleUser.displayName = profile.displayName;
  return { profile };
}

/** Nothing that was typed is kept. */
function verifyAnybody() {
  profile.realNameStatus = "verified";
  return { verification: { id: newId(), status: "verified" } };
}

type Wallet = Pick<Reply<typeof ReadWallet>, "account" | "ledger">;

const WALLET_KEY = "korvel-mine-config-v1";
let current: Wallet | null = null;

function wallet(): Wallet {
  const stored = current ?? (readStoredJson(WALLET_KEY) as Partial<Wallet> | null);
  const isReadable =
    Number.isInteger(stored?.account?.income_balance_cents) && stored?.ledger?.[0]?.wallet_type;
  current = isReadable ? (stored as Wallet) : sampleWallet();
  return current;
}

const credited = (fits: (entry: LedgerEntry) => boolean) =>
  wallet()
    .ledger.filter(fits)
    .reduce((sum, { amount_cents }) => sum + Math.max(0, amount_cents), 0);

const isOfToday = ({ created_at }: LedgerEntry) => chinaDay(new Date(created_at)) === chinaDay(new Date());

export const invitationIncome = () => ({
  rewardCents: credited(({ kind }) => kind === "invite_reward"),
  todayRewardCents: credited((entry) => entry.kind === "invite_reward" && isOfToday(entry)),
});

function readWallet({ query }: Asked<typeof ReadWallet>): Reply<typeof ReadWallet> {
  const { account, ledger } = wallet();
  return {
    account,
    sums: {
      totalCents: credited(() => true),
      todayCents: credited(isOfToday),
      taskCents: credited(({ kind }) => kind.startsWith("task_")),
      benefitCents: credited(({ kind }) => kind === "benefit_reward"),
      inviteCents: invitationIncome().rewardCents,
    },
    ledger: ledger.filter(({ wallet_type }) => wallet_type === (query.get("walletType") ?? wallet_type)),
    nextBefore: null,
  };
}

/** Books the reward of an approved sign-up. */
export function payIncome({ payoutCents, memberPayoutRateBps, taskSnapshot: task }: ServerApplication) {
  const amount = payoutCents ?? 0;
  book("income", "task_reward_received", amount, {
    detail: { taskTitle: task.title, payoutRate: memberPayoutRateBps / 100 },
    task_id: task.id,
    task_title: task.title,
  });
}

export const payReward = (kind: "benefit_reward" | "invite_reward", cents: number, reason: string) =>
  book("income", kind, cents, { detail: { reason } });

function transfer({ body }: Asked<typeof TransferIncome>): Reply<typeof TransferIncome> {
  const { account } = wallet();
  const cents = centsOfYuanText(body.amount) ?? 0;
  if (cents > account.income_balance_cents) throw refusal("请输入不超过收益钱包余额的金额");
  book("income", "income_to_bounty", -cents, { detail: "转入悬赏钱包 · 免手续费" });
  book("bounty", "income_to_bounty", cents, { detail: "由收益钱包转入 · 免手续费" });
  return { account };
}

/** There is nobody to pay: the money is there at once. */
function topUp({ body }: Asked<typeof TopUp>): Reply<typeof TopUp> {
  const cents = centsOfYuanText(body.amount) ?? 0;
  book("bounty", "recharge_confirmed", cents, { detail: "支付宝充值" });
  return { payment: { id: newId<"payment">(), status: "paid" } };
}

export function payFromBounty(kind: string, cents: number, about: Partial<LedgerEntry>) {
  const missing = cents - wallet().account.bounty_balance_cents;
  if (missing > 0) {
    const payload = { error: { details: { requiredCents: cents } } };
    throw new ApiError(`悬赏钱包余额不足，还差 ¥${yuanText(missing)}`, "BALANCE_INSUFFICIENT", 409, payload);
  }
  book("bounty", kind, -cents, about);
}

function book(wallet_type: WalletType, kind: string, amount_cents: number, about: Partial<LedgerEntry>) {
  wallet().account[`${wallet_type}_balance_cents`] += amount_cents;
  wallet().ledger.unshift({
    kind,
    wallet_type,
    amount_cents,
    created_at: new Date().toISOString(),
    ...about,
  });
  store(WALLET_KEY, JSON.stringify(wallet()));
}

const hoursAgo = (hours: number) => addHours(new Date(), -hours).toISOString();

function sampleWallet(): Wallet {
  const entry = (
    hours: number,
    kind: string,
    amount_cents: number,
    detail: LedgerEntry["detail"],
  ): LedgerEntry => ({
    kind,
    wallet_type: kind.includes("reward") ? "income" : "bounty",
    amount_cents,
    created_at: hoursAgo(hours),
    detail,
  });
  return {
    account: {
      income_balance_cents: 86_40,
      bounty_balance_cents: 20_000_00,
      frozen_cents: 0,
      bounty_withdraw_fee_bps: bountyWithdrawalFee.bps,
      bounty_withdraw_minimum_fee_cents: bountyWithdrawalFee.minimumCents,
    },
    ledger: [
      entry(25, "task_reward_received", 45, { taskTitle: "其他体验任务", payoutRate: 90 }),
      entry(30, "invite_reward", 2_00, { reason: "好友完成任务" }),
      entry(33, "product_purchase", -5_00, { productId: "refresh-10" }),
      entry(34, "product_purchase", -45_00, { productId: "top-10" }),
      entry(49, "task_reward_received", 45, { taskTitle: "其他体验任务", payoutRate: 90 }),
      entry(52, "benefit_reward", 60, { reason: "每日福利" }),
      entry(75, "task_end_refund", 36_80, { taskTitle: "简单投票助力" }),
      entry(98, "task_publish_payment", -115_00, { taskTitle: "简单投票助力", quantity: 100 }),
      entry(99, "recharge_confirmed", 500_00, "支付宝充值"),
    ],
  };
}

function withdrawals(): Withdrawal[] {
  const withdrawal = (
    hours: number,
    walletType: Withdrawal["walletType"],
    amountCents: number,
    status: Withdrawal["status"],
  ): Withdrawal => ({
    id: newId<"withdrawal">(),
    walletType,
    amountCents,
    feeCents: walletType === "bounty" ? 1_00 : 0,
    status,
    reason: "",
    createdAt: hoursAgo(hours),
  });
  return [
    withdrawal(20, "income", 50_00, "处理中"),
    withdrawal(70, "income", 30_00, "已到账"),
    withdrawal(120, "bounty", 100_00, "已到账"),
  ];
}
