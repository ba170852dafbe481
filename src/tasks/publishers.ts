import type { ServerTask } from "../../contract/tasks";
import { plainPlanId } from "../../rules/memberships";
import { liveMembership, ownUserId } from "../client/account";
import { html, type Markup } from "../common/markup";

/** The pictures that the app carries for users without one of their own. */
const avatars = Array.from({ length: 8 }, (_, index) => `./avatars/${index + 1}.svg`);

/** A user without a picture always gets the same one of ours. */
export function avatarOf(user: { id: string; avatarUrl: string }): string {
  if (user.avatarUrl) return user.avatarUrl;
  let hash = 0;
  for (const character of user.id) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return avatars[hash % avatars.length] as string;
}

export const publisherAvatar = (task: ServerTask) =>
  avatarOf({ id: task.publisherId, avatarUrl: task.publisherAvatarUrl });

/** The number by which people know each other. */
export function shownPublicId({ publicId }: { publicId: string }): string {
  return /^\d{6}$/.test(publicId) ? publicId : "------";
}

const badges: Record<string, string> = {
  monthly: "月卡",
  quarterly: "季卡",
  halfyear: "半年",
  yearly: "年卡",
};

/** The user's own tasks show his membership of today, those of others the one under which they were paid. */
export function publisherBadge({ publisherId, publisherBenefitPlanId }: ServerTask, id?: string) {
  const isOwn = publisherId === ownUserId();
  return memberBadge(isOwn ? (liveMembership()?.planId ?? null) : publisherBenefitPlanId, id);
}

/** The badge under a member's picture; nothing without a membership. */
export function memberBadge(planId: string | null, id = ""): Markup | null {
  const badge = planId && badges[plainPlanId(planId)];
  return badge ? html`<i class="member ${badge}" ${id && html`id="${id}"`}>${badge}</i>` : null;
}
