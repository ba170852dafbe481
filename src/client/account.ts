import type { BenefitSnapshot } from "../../contract/commerce";
import { serverNow } from "../common/server-time";
import { api, readSystemConfig } from "./api";
import type { Area } from "./area";
import { followOtherTabs, settleDoubts } from "./keyed-writes";
import { askAboutOutsideSteps, forgetOutsideSteps, startOutsideSteps } from "./outside-steps";
import { refresh, remote } from "./remote";
import { saveSession, session } from "./session";

/** Facts about the signed-in user that every area asks for. */
export const account: Area = {
  start() {
    startOutsideSteps();
    followOtherTabs();
  },
  readPublic: () => refresh(systemConfig),
  read: () => Promise.all([syncOwnUser(), refresh(profile, ownCommerce, membershipPlans), settleDoubts()]),
  readNews: () => Promise.all([settleDoubts(), askAboutOutsideSteps()]),
  forget: forgetOutsideSteps,
  hostState: () => {
    const { membership, inventory = [], ...others } = ownCommerce.value ?? {};
    return {
      systemConfig: systemConfig.value && { settings: systemConfig.value.settings },
      profile: profile.value,
      membershipPlans: membershipPlans.value,
      commerce: {
        orders: [],
        ...others,
        membership: membership ? { ...membership, active: liveMembership() !== undefined } : null,
        // {"refresh":3,"top":12}
        inventory: Object.fromEntries(inventory.map(({ type, quantity }) => [type, quantity])),
      },
    };
  },
};

export const ownUserId = () => session()?.user.id ?? "";

export const systemConfig = remote(readSystemConfig, null, {
  isPublic: true,
  follow(config) {
    // A page from a phone's own files bears the preview's title, whichever server it asks.
    if (config?.company) document.title = "榕帆集";
  },
});

/** Whether a withdrawal to WeChat can be paid. Servers that do not say so have always paid them. */
export const paysToWechat = () => systemConfig.value?.settings.wechatPayoutsEnabled !== false;

export const profile = remote(async () => (await api("GET /profile")).profile, null);

/** The user's membership and stock */
export const ownCommerce = remote(() => api("GET /commerce/mine"), null, { retries: true });

export const membershipPlans = remote(async () => (await api("GET /membership-plans")).items, []);

export async function syncOwnUser() {
  const { user } = await api("GET /auth/me");
  const current = session();
  // Stored only when it differs: another open page may have put a newer token there.
  if (current?.user.id !== user.id || JSON.stringify(current.user) === JSON.stringify(user)) return;
  saveSession({ ...current, user });
}

export function liveMembership() {
  const membership = ownCommerce.value?.membership;
  return Date.parse(membership?.expiresAt ?? "") > serverNow() ? membership : undefined;
}

const benefitsOf = (planId?: string) =>
  membershipPlans.value.find((plan) => plan.planId === planId)?.benefits;

/** What everybody has where neither a membership nor a plan tells it */
const usualRates = { memberPayoutRateBps: 9000, publisherServiceFeeBps: 1500 };

/** Each as it was frozen with a live membership, else as its plan has it, else as the free one has it. */
export function benefitsInForce(): Partial<BenefitSnapshot> {
  const { planId, benefitSnapshot = {} } = liveMembership() ?? {};
  const frozen = Object.entries(benefitSnapshot).filter(([, value]) => value !== undefined);
  return {
    ...(membershipPlans.isRead && usualRates),
    ...(benefitsOf(planId) ?? benefitsOf("free")),
    // Where anything was frozen, a service that was not is no part of it.
    ...(frozen.length > 0 && { priorityReview: false, dedicatedService: false }),
    ...Object.fromEntries(frozen),
  };
}

/** In basis points. Unknown until the user's membership has been read: no figure is better than a wrong one. */
export const serviceFeeBps = () =>
  ownCommerce.isRead ? benefitsInForce().publisherServiceFeeBps : undefined;

/** The worker's share of a unit reward, in basis points. */
export const memberPayoutBps = () => benefitsInForce().memberPayoutRateBps ?? usualRates.memberPayoutRateBps;
