/*
 * Keeps an income and a bounty balance, with their ledger and withdrawals, inside the account
 * record and answers the wallet requests from it. Handlers check the amount first and then call
 * `book`, which changes one balance, adds the ledger row and saves; `book` itself checks nothing.
 * An income withdrawal is the exception: it changes the balance without a ledger row. Amounts are
 * whole cents, negative when money leaves a wallet.
 */
import type { ServerApplication } from "../../contract/applications";
import type { Reply } from "../../contract/endpoint";
import type {
  LedgerEntry,
  ListWithdrawals,
  ReadWallet,
  TopUp,
  TransferIncome,
  WalletType,
  Withdraw,
} from "../../contract/wallet";
import { creditSumsOf } from "../../rules/credit-sums";
import { centsOfYuanText, yuanText } from "../../rules/money";
import { askedWithdrawal, OVER_BALANCE } from "../../rules/withdrawals";
import { ApiError } from "../client/api-error";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import type { Worded } from "../wallet/ledger";
import { accountRecord, saveAccount } from "./account";
import { newWithdrawal } from "./sample-wallet";

/** The two wallets without a server. Nobody pays out, so a withdrawal stays under way. */
export const walletAnswers = {
  "GET /wallet": readWallet,
  "GET /wallet/withdrawals": ({
    query,
  }: SimulatedRequest<typeof ListWithdrawals>): Reply<typeof ListWithdrawals> => ({
    items: wallet().withdrawals.filter(
      ({ walletType }) => walletType === (query.get("walletType") ?? walletType),
    ),
    nextBefore: null,
  }),
  "POST /wallet/transfers/income-to-bounty": transfer,
  "POST /wallet/topups": topUp,
  "POST /wallet/withdrawals": withdraw,
};

/**
 * Fetched from the account record at each use. Callers change the object in place, and
 * `saveAccount` must follow for the change to be stored.
 */
const wallet = () => accountRecord().wallet;

const income = () => wallet().ledger.filter((entry) => entry.wallet_type === "income");

/**
 * Benefit and task rewards are also income, so the rows are narrowed by kind before they are
 * summed.
 */
export function invitationIncome() {
  const rewards = income().filter(({ kind }) => kind === "invite_reward");
  const { totalCents, todayCents } = creditSumsOf(rewards, new Date());
  return { rewardCents: totalCents, todayRewardCents: todayCents };
}

function readWallet({ query }: SimulatedRequest<typeof ReadWallet>): Reply<typeof ReadWallet> {
  const { account, ledger } = wallet();
  // Without a `walletType` in the query each row is compared with its own type, so all rows pass.
  // The sums cover income whichever wallet is asked for.
  return {
    account,
    sums: creditSumsOf(income(), new Date()),
    ledger: ledger.filter(({ wallet_type }) => wallet_type === (query.get("walletType") ?? wallet_type)),
    nextBefore: null,
  };
}

/** Books the reward of an approved sign-up. */
export function payIncome({ payoutCents, memberPayoutRateBps, taskSnapshot: task }: ServerApplication) {
  // An application without a payout is still booked, as a row of 0 cents. The rate is stored in
  // basis points and shown in percent: 8000 becomes 80.
  const amount = payoutCents ?? 0;
  book("income", "task_reward_received", amount, {
    detail: { taskTitle: task.title, payoutRate: memberPayoutRateBps / 100 },
    task_id: task.id,
    task_title: task.title,
  });
}

export const payReward = (kind: "benefit_reward" | "invite_reward", cents: number, reason: string) =>
  book("income", kind, cents, { detail: { reason } });

function transfer({ body }: SimulatedRequest<typeof TransferIncome>): Reply<typeof TransferIncome> {
  const { account } = wallet();
  const cents = centsOfYuanText(body.amount) ?? 0;
  if (cents > account.income_balance_cents) throw refusal("请输入不超过收益钱包余额的金额");
  // One transfer makes two rows of the same kind, told apart by `wallet_type`: 500 cents are
  // booked as -500 for income and then 500 for bounty, so the sum of both balances stays the same.
  book(
    "income",
    "income_to_bounty",
    -cents,
    worded("划转至悬赏钱包", ["钱包内部划转", "免手续费"], "划转成功"),
  );
  book("bounty", "income_to_bounty", cents, worded("收益钱包划转", ["由收益钱包转入", "免手续费"], "已到账"));
  return { account };
}

/** There is nobody to pay: the money is there at once. */
function topUp({ body }: SimulatedRequest<typeof TopUp>): Reply<typeof TopUp> {
  const cents = centsOfYuanText(body.amount) ?? 0;
  book("bounty", "recharge_confirmed", cents, worded("悬赏钱包充值", ["支付宝充值"], "充值成功"));
  return { payment: { id: newId<"payment">(), status: "paid" } };
}

function withdraw({
  body: { walletType, bindingId, amount },
}: SimulatedRequest<typeof Withdraw>): Reply<typeof Withdraw> {
  // Both refusals come before the first change, so a refused withdrawal leaves balance and list as
  // they were.
  const asked = askedWithdrawal(walletType, amount);
  if ("fault" in asked) throw refusal(asked.fault);
  const { amountCents, feeCents } = asked;
  const { account, withdrawals } = wallet();
  if (amountCents > account[`${walletType}_balance_cents`]) throw refusal(OVER_BALANCE[walletType]);
  const methodName = bindingId === "wechat" ? "微信" : "支付宝";
  const withdrawal = newWithdrawal(walletType, amountCents, methodName);
  // The newest withdrawal goes first. It is added before `book` runs, so the save in there already
  // includes it.
  withdrawals.unshift(withdrawal);
  // The income ledger lists no withdrawals; the bounty ledger lists every movement.
  if (walletType === "income") account.income_balance_cents -= amountCents;
  else {
    const row = worded("悬赏钱包提现", [`手续费${yuanText(feeCents)}元`, methodName], "处理中");
    // The balance falls by the asked amount alone; the fee appears only in the wording of the row.
    book("bounty", "withdrawal_freeze", -amountCents, row);
  }
  // Needed for the income branch, which does not pass through `book` and would otherwise stay
  // unsaved.
  saveAccount();
  return { withdrawal };
}

export const worded = (title: string, meta: string[], status: string) => ({
  wording: { title, meta, status },
});

/** Refuses what the bounty wallet cannot pay, by default with the amount that is missing. */
export function checkBounty(cents: number, message?: string) {
  // With 3200 cents in the wallet and 5000 required, 1800 are missing. Having exactly enough gives
  // 0 and passes.
  const missing = cents - wallet().account.bounty_balance_cents;
  if (missing <= 0) return;
  const payload = { error: { details: { requiredCents: cents } } };
  throw new ApiError(
    message ?? `悬赏钱包余额不足，还差 ¥${yuanText(missing)}`,
    "BALANCE_INSUFFICIENT",
    409,
    payload,
  );
}

type About = Partial<Worded<LedgerEntry>>;

export function payFromBounty(kind: string, cents: number, about: About) {
  // Must come before the booking, which would take the balance below zero without complaint.
  checkBounty(cents);
  book("bounty", kind, -cents, about);
}

/**
 * The sign of the amount decides the direction, and rows are put in front, so the ledger stays
 * newest first. `about` is spread last, so a field named in it replaces the one set here.
 */
function book(wallet_type: WalletType, kind: string, amount_cents: number, about: About) {
  wallet().account[`${wallet_type}_balance_cents`] += amount_cents;
  wallet().ledger.unshift({
    id: newId<"ledgerEntry">(),
    kind,
    wallet_type,
    amount_cents,
    created_at: new Date().toISOString(),
    ...about,
  });
  saveAccount();
}
