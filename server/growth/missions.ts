import { type Benefit, ClaimBenefit, ListBenefits } from "../../contract/benefits";
import { chinaDay } from "../../rules/china-time";
import { clock } from "../base/clock";
import { notFound, Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { lockUser } from "../records/users";
import { earnByNewcomer } from "./earnings";
import { claimKey, type MissionProgress, type Progress, readProgress } from "./mission-progress";
import type { Who } from "./newcomer-time";
import { addRewards, credit } from "./rewards";

export const benefitRoutes: Routes = async (app) => {
  answer(app, ListBenefits, read(listBenefits));
  answer(app, ClaimBenefit, transact(claimBenefit));
};

async function listBenefits(db: Database, asked: Asked<typeof ListBenefits>) {
  const progress = await readProgress(db, asked, clock.now());
  return { items: progress.missions.map((one) => benefitOf(one, progress)) };
}

const notClaimable = (message: string) => new Refusal("BENEFIT_NOT_CLAIMABLE", message);

async function claimBenefit(tx: Tx, asked: Asked<typeof ClaimBenefit>) {
  // The claim's key names the person, who must not change while another claim is on its way.
  await lockUser(tx, asked.user.id);
  // Read only once: at midnight, the check and the booking might otherwise be about different days.
  const now = clock.now();
  const progress = await readProgress(tx, asked, now);
  const wanted = progress.missions.find(({ mission }) => mission.id === asked.params.id);
  if (!wanted) throw notFound("福利任务不存在");
  const { mission, day } = wanted;
  const benefit = benefitOf(wanted, progress);
  if (benefit.claimed) throw notClaimable("奖励已领取");
  if (hasEnded(wanted, now)) throw notClaimable("新人福利已过期");
  if (benefit.needsRealName) throw notClaimable("完成实名认证后才能领取每日福利");
  if (!benefit.claimable) throw notClaimable("尚未满足领取条件");

  const [reward] = await addRewards(tx, [
    {
      userId: asked.user.id,
      type: "mission",
      key: claimKey(mission, progress.personId, day),
      amountCents: mission.rewardCents,
      status: "claimable",
      detail: { reason: mission.title },
    },
  ]);
  if (!reward) throw notClaimable("奖励已领取");
  await credit(tx, reward, now);
  if (hasOnlyToClaim(progress)) await earnByNewcomer(tx, asked.user.id, now);
  return { benefit: { ...benefit, claimed: true, claimable: false, claimDate: chinaDay(now) } };
}

/** A payout, a payee or an approval that is stored just now may have been an active newcomer's last step. */
export async function finishNewcomer(tx: Tx, who: Who) {
  const now = clock.now();
  if (hasOnlyToClaim(await readProgress(tx, who, now))) await earnByNewcomer(tx, who.user.id, now);
}

/**
 * Whether a newcomer has done everything, and only buttons are left to press: the inviter does not wait for those.
 * Without any left, it was done before, perhaps on a deleted account.
 */
function hasOnlyToClaim(progress: Progress): boolean {
  const left = progress.missions.filter(
    ({ mission, claimedAt }) => mission.type === "newcomer" && !claimedAt,
  );
  return left.length > 0 && left.every((one) => isReached(one, progress));
}

function isReached(one: MissionProgress, { bindings, now }: Progress): boolean {
  const { target, requiredBindingType: binding } = one.mission;
  const isBound = !binding || bindings.includes(binding);
  return one.done >= target && isBound && !hasEnded(one, now);
}

const hasEnded = ({ endsAt }: MissionProgress, now: Date) => endsAt !== null && endsAt <= now;

function benefitOf(one: MissionProgress, progress: Progress): Benefit {
  const { mission, day, done, claimedAt, endsAt, isUnlocked } = one;
  const { after, requiredBindingType = null, ...shown } = mission;
  const { now, isVerified, bindings } = progress;
  // A person may have many numbers, but only one verified account.
  const needsRealName = mission.type === "daily" && !isVerified;
  const countsByDay = mission.conditionType !== "withdrawal";
  const leftOver = countsByDay && !hasEnded(one, now) && day !== chinaDay(now);
  return {
    ...shown,
    // Its own words give until the next day's noon, which is today's by now.
    ...(leftOver && { leftOver, description: "昨天已完成，请在今天12:00前、有效期内领取" }),
    progress: claimedAt ? mission.target : Math.min(done, mission.target),
    claimed: claimedAt !== undefined,
    claimable: !claimedAt && isReached(one, progress) && isUnlocked && !needsRealName,
    claimDate: claimedAt ? chinaDay(claimedAt) : null,
    ...(endsAt && { endsAt: endsAt.toISOString() }),
    progressScope: countsByDay ? "daily" : "campaign",
    requiresPreviousCampaign: after !== undefined,
    prerequisiteMet: isUnlocked,
    needsRealName,
    requiresWechatBinding: requiredBindingType === "wechat",
    wechatBindingMet: bindings.includes("wechat"),
    requiredBindingType,
  };
}
