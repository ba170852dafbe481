import { type Benefit, ClaimBenefit, ListBenefits } from "../../contract/benefits";
import { chinaDay } from "../../rules/china-time";
import { clock } from "../base/clock";
import { notFound, Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { lockUser } from "../records/users";
import type { BenefitMission } from "./configured-terms";
import { earnByNewcomer } from "./earnings";
import { claimKey, missionsInForce, type Progress, readProgress, type Who } from "./mission-progress";
import { addRewards, credit } from "./rewards";

export const benefitRoutes: Routes = async (app) => {
  answer(app, ListBenefits, read(listBenefits));
  answer(app, ClaimBenefit, transact(claimBenefit));
};

async function listBenefits(db: Database, asked: Asked<typeof ListBenefits>) {
  const missions = await missionsInForce(db);
  const progress = await readProgress(db, asked, missions, clock.now());
  return { items: missions.map((mission) => benefitOf(mission, progress)) };
}

const notClaimable = (message: string) => new Refusal("BENEFIT_NOT_CLAIMABLE", message);

async function claimBenefit(tx: Tx, asked: Asked<typeof ClaimBenefit>) {
  // The claim's key names the person, who must not change while another claim is on its way.
  await lockUser(tx, asked.user.id);
  // Read only once: at midnight, the check and the booking might otherwise be about different days.
  const now = clock.now();
  const missions = await missionsInForce(tx);
  const mission = missions.find(({ id }) => id === asked.params.id);
  if (!mission) throw notFound("福利任务不存在");
  const progress = await readProgress(tx, asked, missions, now);
  const benefit = benefitOf(mission, progress);
  if (benefit.claimed) throw notClaimable("奖励已领取");
  if (hasEnded(mission, progress)) throw notClaimable("新人福利已过期");
  if (benefit.needsRealName) throw notClaimable("完成实名认证后才能领取每日福利");
  if (!benefit.claimable) throw notClaimable("尚未满足领取条件");

  const [reward] = await addRewards(tx, [
    {
      userId: asked.user.id,
      type: "mission",
      key: claimKey(mission, progress.personId, progress.dayOf(mission)),
      amountCents: mission.rewardCents,
      status: "claimable",
      detail: { reason: mission.title },
    },
  ]);
  if (!reward) throw notClaimable("奖励已领取");
  await credit(tx, reward, now);
  if (hasOnlyToClaim(missions, progress)) await earnByNewcomer(tx, asked.user.id, now);
  return { benefit: { ...benefit, claimed: true, claimable: false, claimDate: chinaDay(now) } };
}

/** A payout, a payee or an approval that is stored just now may have been an active newcomer's last step. */
export async function finishNewcomer(tx: Tx, who: Who) {
  const now = clock.now();
  const missions = await missionsInForce(tx);
  const progress = await readProgress(tx, who, missions, now);
  if (hasOnlyToClaim(missions, progress)) await earnByNewcomer(tx, who.user.id, now);
}

/**
 * Whether a newcomer has done everything, and only buttons are left to press: the inviter does not wait for those.
 * Without any left, it was done before, perhaps on a deleted account.
 */
function hasOnlyToClaim(missions: BenefitMission[], progress: Progress): boolean {
  const left = missions.filter(
    (mission) => mission.type === "newcomer" && !progress.claimedAt(mission.id, progress.now),
  );
  return left.length > 0 && left.every((mission) => isReached(mission, progress));
}

function isReached(mission: BenefitMission, progress: Progress): boolean {
  const { target, requiredBindingType: binding } = mission;
  const isBound = !binding || progress.bindings.includes(binding);
  const done = progress.doneOf(mission, progress.dayOf(mission));
  return done >= target && isBound && !hasEnded(mission, progress);
}

function hasEnded(mission: BenefitMission, { endOf, dayOf, now }: Progress): boolean {
  const endsAt = endOf(mission, dayOf(mission));
  return endsAt !== null && endsAt <= now;
}

function benefitOf(mission: BenefitMission, progress: Progress): Benefit {
  const { after, requiredBindingType = null, ...shown } = mission;
  const day = progress.dayOf(mission);
  const claimedAt = progress.claimedAt(mission.id, day);
  const prerequisiteMet = !after || progress.claimedAt(after, day) !== undefined;
  const done = claimedAt ? mission.target : Math.min(progress.doneOf(mission, day), mission.target);
  // A person may have many numbers, but only one verified account.
  const needsRealName = mission.type === "daily" && !progress.isVerified;
  const endsAt = progress.endOf(mission, day);
  const countsByDay = mission.conditionType !== "withdrawal";
  const isLeftOver = countsByDay && !hasEnded(mission, progress) && chinaDay(day) !== chinaDay(progress.now);
  return {
    ...shown,
    // Its own words give until the next day's noon, which is today's by now.
    ...(isLeftOver && { description: "昨天已完成，请在今天12:00前、有效期内领取" }),
    progress: done,
    claimed: claimedAt !== undefined,
    claimable: !claimedAt && isReached(mission, progress) && prerequisiteMet && !needsRealName,
    claimDate: claimedAt ? chinaDay(claimedAt) : null,
    ...(endsAt && { endsAt: endsAt.toISOString() }),
    progressScope: countsByDay && !isLeftOver ? "daily" : "campaign",
    requiresPreviousCampaign: after !== undefined,
    prerequisiteMet,
    needsRealName,
    requiresWechatBinding: requiredBindingType === "wechat",
    wechatBindingMet: progress.bindings.includes("wechat"),
    requiredBindingType,
  };
}
