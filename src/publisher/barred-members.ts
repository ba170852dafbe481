/*
 * Keeps the list of members a publisher has barred, draws it as a view and takes members off it
 * again. The drawing, the check by id and the removal all go by the one remote value
 * `barredMembers`. A removal is written to the server first, then taken out of that value, then
 * confirmed by a fresh read.
 */
import { BARRED_DAYS } from "../../rules/deadlines";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { refresh, remote } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { html } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { whenRead } from "../shell/lists";
import { notify } from "../shell/toast";
import { readShownViews, type View } from "../shell/views";
import { emptyState } from "./parts";

/** The members who may not sign up for the user's tasks, the last barred first */
export const barredMembers = remote(async () => (await api("GET /blacklist")).items, []);

/**
 * An undefined id counts as not barred.
 */
export const isBarred = (userId: string | undefined) => barredMembers.value.some(({ id }) => id === userId);

export async function readmit(userId: string) {
  // If this rejects, the lines below do not run and the member stays in the list.
  await writeOrCheck(api("DELETE /blacklist/:id", { id: userId }), barredMembers, () => !isBarred(userId));
  barredMembers.set(barredMembers.value.filter(({ id }) => id !== userId));
  // Not awaited: the member has already left the local list, so the caller can report success
  // without waiting for the new read.
  void refresh(barredMembers, { read: readShownViews });
}

export const barredMemberActions: Action[] = [
  {
    control: '[data-publisher-unblacklist], [data-risk-action="unblock"]',
    async run({ dataset }) {
      // The two kinds of control name the member by different attributes.
      const number = dataset.publisherUnblacklist ?? dataset.memberId;
      // Two without a number have the same one.
      const member = barredMembers.value.find(({ id, publicId }) =>
        dataset.userId ? id === dataset.userId : publicId === number,
      );
      // Also reached when the member has left the list since the button was drawn; nothing is
      // written then.
      if (!member) return notify("未找到会员真实账号");
      await readmit(member.id);
      notify("已解除真实黑名单");
    },
  },
];

export const barredMembersView: View = {
  kind: "blacklist",
  title: "我的黑名单",
  read: barredMembers.read,
  draw: () =>
    html`<p class="note info">将会员加入此名单后，对方将无法报名你的悬赏（后续回收类型除外）；黑名单默认生效${BARRED_DAYS}天，期满自动移除。</p>${whenRead(barredMembers, members)}`,
};

function members() {
  if (barredMembers.value.length === 0)
    return emptyState("ban", "暂无更多信息", "审核详情中拉黑的会员会显示在这里。");
  // Each button carries the user id beside the public number, and the action prefers the id.
  return html`<section class="card rows">${barredMembers.value.map(
    ({ id, publicId, displayName, createdAt }) =>
      html`<div class="row">${[
        html`<span><b>${displayName}</b><small>会员ID：${publicId}</small><small>${shortTimeText(createdAt)}</small></span>`,
        html`<button type="button" class="btn small" data-publisher-unblacklist="${publicId}" data-user-id="${id}">移出黑名单</button>`,
      ]}</div>`,
  )}</section>`;
}
