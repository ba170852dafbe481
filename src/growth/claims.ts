/*
 * Carries out what is pressed to claim a reward, to apply as leader or to activate one. The
 * pressed control's data attributes say what is meant, and `keyedWrite` supplies the idempotency
 * key for the request. Once that has succeeded the stored state is changed at once and a message
 * appears; if it throws, neither happens. In both cases the source and the wallet are then read
 * again, which replaces the local change with what the server tells.
 */
import type { LeaderApplication } from "../../contract/invites";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { invite } from "../client/invitation";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { notify } from "../shell/toast";
import { wallet } from "../wallet/wallet";
import { thisMonth } from "./boards";
import { changeInvitations } from "./invitations";
import { missions, takeMission, today } from "./missions";

/** What is pressed on the growth pages to get something. None of it opens or turns a page. */
export const claimActions: Action[] = [
  thenReading(missions, "[data-real-benefit]", claimMission),
  thenReading(invite, "[data-real-growth]", claimMilestone),
  thenReading(invite, "[data-real-promotion-claim]", claimPrize),
  thenReading(invite, "[data-real-leader-subsidy]", claimSubsidy),
  thenReading(invite, '[data-feature-action="leader-apply"]', applyAsLeader),
  thenReading(invite, '[data-feature-action="leader-activate"]', activateLeader),
];

/** Also after a failure: another device may have been quicker, or only the reply was lost. */
function thenReading(
  source: { read: () => Promise<void> },
  control: string,
  claim: (data: DOMStringMap) => Promise<void>,
): Action {
  // `finally` passes a failure on to the caller after starting the reading. The reading itself is
  // not waited for, so a slow one does not hold up the action. The wallet is included whatever the
  // source.
  return { control, run: ({ dataset }) => claim(dataset).finally(() => void refresh(source, wallet)) };
}

/** The request names no day: a key left from yesterday, or from yesterday's reward, would only bring the old answer. */
async function claimMission({ realBenefit: id = "" }: DOMStringMap) {
  // Looked up before the write, because it is part of the key: yesterday's reward and today's may
  // have the same id.
  const isLate = missions.value.items.some((mission) => mission.id === id && mission.leftOver);
  const { benefit } = await keyedWrite(
    { prefix: "benefit", scope: [[id, today(), isLate]], name: "奖励领取" },
    (idempotencyKey) => api("POST /benefits/:id/claim", { id, body: { idempotencyKey } }),
  );
  // The reply may lack the mission; the reading afterwards then brings its new state.
  if (benefit) takeMission(benefit);
  notify("福利领取成功，真实钱包已更新");
}

async function claimMilestone({ realGrowth }: DOMStringMap) {
  // Data attributes are text, and the tiers are compared with `===`, so "5" has to become 5 first.
  const targetCount = Number(realGrowth);
  // The request names no month, so the month goes into the key: five friends in August and five in
  // September are two claims.
  await keyedWrite(
    { prefix: "growth", scope: [[targetCount, thisMonth()]], name: "奖励领取" },
    (idempotencyKey) =>
      api("POST /growth-rewards/:targetCount/claim", { targetCount, body: { idempotencyKey } }),
  );
  changeInvitations(({ growth }) => ({
    growth: {
      ...growth,
      tiers: growth.tiers.map((tier) => (tier.targetCount === targetCount ? claimed(tier) : tier)),
    },
  }));
  notify("裂变奖励领取成功，收益钱包已更新");
}

/**
 * The period is in the path as well as in the scope, so unlike a milestone this key needs no
 * running month.
 */
async function claimPrize({ realPromotionClaim: periodKey = "" }: DOMStringMap) {
  await keyedWrite({ prefix: "promotion-claim", scope: [periodKey], name: "奖励领取" }, (idempotencyKey) =>
    api("POST /leaderboards/rewards/promotion/:periodKey/claim", { periodKey, body: { idempotencyKey } }),
  );
  // Without a prize the field stays empty; spreading it would make up one that has only a status.
  changeInvitations(({ promotionReward }) => ({
    promotionReward: promotionReward && claimed(promotionReward),
  }));
  notify("推广榜奖金领取成功，收益钱包已更新");
}

async function claimSubsidy({ realLeaderSubsidy: periodKey = "" }: DOMStringMap) {
  await keyedWrite(
    { prefix: "leader-subsidy-claim", scope: [periodKey], name: "奖励领取" },
    (idempotencyKey) =>
      api("POST /invites/leader-subsidies/:periodKey/claim", { periodKey, body: { idempotencyKey } }),
  );
  changeInvitations(({ leaderSubsidyPeriods }) => ({
    leaderSubsidyPeriods: leaderSubsidyPeriods.map(claimed),
  }));
  notify("掌门人补贴领取成功，收益钱包已更新");
}

/**
 * Returns a copy and leaves the stored reward as it was. `as const` keeps the status a literal
 * type, as a plain string would not fit the contract.
 */
const claimed = <Reward>(reward: Reward) => ({ ...reward, status: "claimed" as const });

/**
 * Undefined as long as the invitations are unread or no application has an id.
 */
const applicationId = (): LeaderApplication["id"] => invite.value?.leaderApplication.id;

/** Applying again after an assessment has ended is another write than the first application. */
async function applyAsLeader() {
  // The scope holds the application before this one: undefined for the first, its id for a later
  // try.
  const reply = await keyedWrite({ prefix: "leader-apply", scope: [applicationId()] }, (idempotencyKey) =>
    api("POST /invites/leader-applications", { body: { idempotencyKey } }),
  );
  changeInvitations(() => reply);
  notify("申请成功，滚动考核已开始；申请前邀请不计入");
}

async function activateLeader() {
  // Read once, so the key and the path name the same application even if the invitations change
  // during the request.
  const id = applicationId();
  // Without an application nothing is sent, but the state is still read again by `thenReading`.
  if (!id) return;
  const reply = await keyedWrite({ prefix: "leader-activate", scope: [id] }, (idempotencyKey) =>
    api("POST /invites/leader-applications/:id/activate", { id, body: { idempotencyKey } }),
  );
  // The reply goes in as it came, so the page shows the activation without waiting for the next
  // reading.
  changeInvitations(() => reply);
  notify("掌门人已开通，补贴从当前时间开始计算");
}
