/*
 * Translates memberships, stock and tasks into the shapes that hosts read, and quotes the service
 * fee for a reward. Every answer is built at the call from what the remotes hold then; nothing
 * here reads from the server. `planOf` is the common form for plans on sale and for the plan in
 * force, and `feeBps` gives both plans and quotes their fee. In the demonstration, orders, pins
 * and limits come from its own records instead.
 */
import type { BenefitSnapshot, CommerceState, MembershipPlan } from "../../contract/commerce";
import type { OwnTask } from "../../contract/tasks";
import { addHours } from "../../rules/deadlines";
import { serviceFeeCents } from "../../rules/money";
import { TOP_TIME_LASTS_DAYS } from "../../rules/promotion";
import { taskDisplayNo } from "../../rules/task-number";
import { allows } from "../../rules/task-states";
import { benefitsInForce, membershipPlans, ownCommerce } from "../client/account";
import { copyOf } from "../common/copy-of";
import { serverNow } from "../common/server-time";
import { localDayKey } from "../common/time-text";
import { dailyQuota, owned } from "../demonstration/owned";
import { lastMembershipOrderId, ownedForHosts } from "../demonstration/owned-for-hosts";
import { planTerms } from "../demonstration/plan-terms";
import { timeOf } from "../publisher/host-records";
import { knownOwnTasks } from "../publisher/own-tasks";
import { balanceCents, isKnown } from "../wallet/wallet";
import {
  activePlan,
  activePlanId,
  activePlanName,
  freeRefreshesLeft,
  type PackKind,
  stockOf,
  topSeconds,
  usable,
} from "./holdings";
import { offerNotices, packsOf } from "./offers";

/** What hosts may read of memberships and stock. They count in yuan, fractions and milliseconds. */
export const readsForHosts = {
  // `walletBalance` is null until the balance is known, while `bountyWallet` under `computed` is a
  // number in either case.
  korvelGetCommercialState: () => ({
    config: {
      paymentChannel: "alipay",
      plans: plans(),
      refreshPackages: packages("refresh"),
      topPackages: packages("top").map((pack) => ({ ...pack, hours: pack.count })),
      topValidityDays: TOP_TIME_LASTS_DAYS,
      membershipCopy: offerNotices.membership,
      refreshCopy: offerNotices.refresh,
      topCopy: offerNotices.top,
    },
    state: {
      version: 1,
      walletBalance: isKnown("bounty") ? balanceCents("bounty") / 100 : null,
      membership: membership(),
      refreshInventory: refreshInventoryOf(ownCommerce.value),
      ownedTasks: knownOwnTasks()
        .filter((task) => allows(task, "adjust"))
        .map(promotionTaskOf),
      ...(__DEMONSTRATION__ ? ownedForHosts() : ownedThere()),
    },
    computed: {
      activePlan: planInForce(),
      publishQuota: publishQuota(),
      freeRefreshLeft: freeRefreshesLeft(),
      refreshPurchased: stockOf("refresh"),
      refreshCount: usable("refresh"),
      topSeconds: topSeconds(),
      bountyWallet: balanceCents("bounty") / 100,
    },
  }),
  korvelGetMembershipBenefits: () => ({
    plan: planInForce(),
    membership: membership(),
    publishQuota: publishQuota(),
    freeRefreshLeft: freeRefreshesLeft(),
    topSeconds: topSeconds(),
  }),
  korvelCheckPublishPermission: publishQuota,
  korvelCalculateTaskServiceFee: quote,
};

/** The server tells orders and uses only to the page that lists them, and top time as one sum. */
const ownedThere = () => ({
  orders: [],
  publishUsage: { date: localDayKey(), operationKeys: [] },
  topBuckets: topSeconds() > 0 ? [{ id: "BACKEND_TOP", source: "backend", ...topTime() }] : [],
  useRecords: [],
});

/**
 * The one sum has no dates of its own, so the expiry is counted from the server's present time,
 * and moves on with each reading.
 */
const topTime = () => ({
  seconds: topSeconds(),
  expiresAt: addHours(new Date(serverNow()), TOP_TIME_LASTS_DAYS * 24).getTime(),
});

/**
 * Hosts get null for a time that is missing, as `||` also catches 0 and NaN.
 */
const promotionTaskOf = ({ id, bountyName, title, status, refreshedAt, toppedUntil }: OwnTask) => ({
  id,
  taskNo: taskDisplayNo(id),
  bountyName: bountyName || title,
  title,
  status,
  lastRefreshedAt: timeOf(refreshedAt) || null,
  topUntil: timeOf(toppedUntil) || null,
  topAllocation: __DEMONSTRATION__ ? copyOf(owned().pins[id] ?? []) : [],
});

/** A server sets publishing no daily limit. */
const NO_LIMIT = 999_999;

/**
 * Takes the benefits apart from the plan, because the terms in force may differ from those on
 * sale. Without a plan, the id and name are those of the user's active one, and the price is 0.
 */
export function planOf(plan: MembershipPlan | undefined, benefits: Partial<BenefitSnapshot>) {
  const id = plan?.planId ?? activePlanId();
  return {
    id,
    name: plan?.name ?? activePlanName(),
    days: plan?.durationDays ?? 0,
    price: (plan?.priceCents ?? 0) / 100,
    rank: membershipPlans.value.filter(isPaid).findIndex(({ planId }) => planId === id) + 1,
    productId: plan?.productId ?? null,
    productVersion: plan?.productVersion ?? null,
    serviceFeeRate: feeBps(benefits) / 10_000,
    memberPayoutRate: (benefits.memberPayoutRateBps ?? 9000) / 10_000,
    ...(__DEMONSTRATION__ ? planTerms(id) : { dailyPublishLimit: NO_LIMIT, packageDiscount: 1 }),
    dailyFreeRefresh: benefits.dailyFreeRefreshCount ?? 0,
    giftTopHours: benefits.giftedTopCount ?? 0,
    giftedTopCount: benefits.giftedTopCount ?? 0,
    priorityAudit: benefits.priorityReview ?? false,
    exclusiveService: benefits.dedicatedService ?? false,
    description: benefits.description ?? "",
    benefitVersion: benefits.configVersion ?? null,
    benefitEffectiveAt: benefits.effectiveAt ?? null,
    metadata: plan?.metadata ?? {},
  };
}

/** Where the server tells of none, there is the one that everybody has. */
function plans() {
  const told = membershipPlans.value.map((plan) => planOf(plan, plan.benefits));
  // Made without a plan it bears the id and name of the active one, perhaps a paid one, so both
  // are overwritten below.
  const usual = planOf(undefined, { description: "普通用户权益" });
  const free = told.find(({ rank }) => rank === 0) ?? { ...usual, id: "free", name: "普通用户", rank: 0 };
  // The free plan comes first wherever the server lists it.
  return [free, ...told.filter(({ rank }) => rank > 0)];
}

const isPaid = ({ planId }: MembershipPlan) => planId !== "free";

/**
 * The listed plan gives name and price, and the terms in force give the benefits.
 */
const planInForce = () => planOf(activePlan(), benefitsInForce());
/**
 * The default is for a missing fee only: a fee of 0 stays 0.
 */
const feeBps = ({ publisherServiceFeeBps = 1500 }: Partial<BenefitSnapshot>) => publisherServiceFeeBps;
const queue = () => (benefitsInForce().priorityReview ? "priority" : "standard");

function packages(kind: PackKind) {
  return packsOf(kind).map(({ id, quantity, priceCents, version }) => ({
    id,
    count: quantity,
    price: priceCents / 100,
    version,
  }));
}

function membership() {
  const own = ownCommerce.value?.membership;
  return {
    planId: own?.planId ?? "free",
    productId: own?.productId ?? null,
    startedAt: Date.parse(own?.startsAt ?? "") || null,
    expiresAt: Date.parse(own?.expiresAt ?? "") || null,
    lastOrderId: __DEMONSTRATION__ ? lastMembershipOrderId() : null,
    benefitSnapshot: { ...own?.benefitSnapshot },
    benefitConfigVersion: own?.benefitConfigVersion ?? null,
  };
}

/**
 * Taking the figures out here also settles those that are worked out on reading, so hosts get
 * plain numbers. Without a state all are 0.
 */
export function refreshInventoryOf(state: CommerceState | null) {
  const {
    date = "",
    freeRefreshUsed: used = 0,
    freeRefreshLimit: limit = 0,
    freeRefreshRemaining: remaining = 0,
  } = state?.dailyBenefits ?? {};
  // `state` may be null, which does not set off the default of `stockOf`: the stock is then 0, not
  // that of the current user.
  return { purchased: stockOf("refresh", state), daily: { date, used, limit, remaining } };
}

/**
 * In the demonstration the day's quota is really counted; elsewhere the answer is the same
 * whatever was published.
 */
function publishQuota() {
  const plan = { planId: activePlanId(), planName: activePlanName(), queue: queue() };
  if (__DEMONSTRATION__) return { ...dailyQuota(plan.planId), ...plan };
  return { allowed: true, used: 0, limit: NO_LIMIT, remaining: NO_LIMIT, ...plan };
}

function quote({ rewardTotal }: { rewardTotal?: unknown } = {}) {
  // Reckons in whole cents, as sums of yuan fractions would drift. A reward of 100.5 is 10050
  // cents; at 1200 basis points the fee is 1206, and the deduction 112.56 yuan.
  const rewardCents = Math.round(Number(rewardTotal) * 100);
  // A missing total has become NaN and is refused here, like an infinite or negative one. Null and
  // an empty text count as 0.
  if (!Number.isFinite(rewardCents) || rewardCents < 0) throw new Error("任务赏金总额不正确");
  const bps = feeBps(benefitsInForce());
  const feeCents = serviceFeeCents(rewardCents, bps);
  return {
    rewardTotal: rewardCents / 100,
    serviceFeeRate: bps / 10_000,
    serviceFee: feeCents / 100,
    totalDeduction: (rewardCents + feeCents) / 100,
    planId: activePlanId(),
    planName: activePlanName(),
    auditQueue: queue(),
  };
}
