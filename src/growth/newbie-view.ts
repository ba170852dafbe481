/*
 * Draws the newcomer page: how long the benefits last, the missions with their buttons, and the
 * stages reached. The page waits for the missions and the profile, while the inviter is filled in
 * when the invitation state arrives. `newcomerTime` settles whether time is up, and that answer
 * overrides a mission's own state in its row and in the advice at the foot. Buttons carry data
 * attributes rather than handlers, so this code draws and does not claim anything itself.
 */
import type { Benefit } from "../../contract/benefits";
import { yuanText } from "../../rules/money";
import { profile } from "../client/account";
import { hasDailyMissions } from "../client/home-config";
import { invite } from "../client/invitation";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { dateTimeText } from "../common/time-text";
import { readTogether, together, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { missionButton, missions, newcomerMissions, progressText, rewardsCents } from "./missions";
import { actionButton, lockedButton, progressBar, promisedText } from "./parts";
import { conditions } from "./rule-texts";

/**
 * `invite` is left out on purpose of what the page waits for: it supplies one word of the status
 * card, and `read` fetches it alongside.
 */
const shown = together(missions, profile);

export const newbieView: View = {
  kind: "newbie",
  title: "新人福利",
  read: () => readTogether(shown, invite),
  draw: () => whenRead(shown, newbiePage),
};

const HOUR_MS = 3_600_000;

/** The server may keep the programme open longer, while what was sent in time waits for its decision. */
function newcomerTime() {
  // The first mission speaks for all: its days and its end are taken as those of the whole
  // programme.
  const [first] = newcomerMissions();
  const days = first?.validityDays || 7;
  const registeredAt = profile.value?.createdAt || new Date(serverNow()).toISOString();
  // An end told by the server wins over the sum. Without one, a registration on 1 March at 08:00
  // with 7 days ends on 8 March at 08:00, counted in full hours and not in calendar days.
  const endsAt = first?.endsAt ? Date.parse(first.endsAt) : Date.parse(registeredAt) + days * 24 * HOUR_MS;
  return { days, registeredAt, endsAt, isOver: serverNow() >= endsAt };
}

function newbiePage() {
  const all = newcomerMissions();
  // A reward that is ready but not yet taken counts as done: two claimed and one claimable of
  // three give 3/3, and nothing remains in `nextStep`.
  const done = all.filter(({ claimed, claimable }) => claimed || claimable).length;
  const { isOver } = newcomerTime();
  return html`${statusCard()}
<section class="card rows">
  <header class="head"><h3>新人福利任务</h3><small>${done}/${all.length} · 共${yuanText(rewardsCents(all))}元</small></header>
  <ol class="growth-goals">${all.map((mission) => missionRow(mission, isOver))}</ol>
</section>
<p class="growth-footnote">${all.length === 3 && "三项按顺序完成；"}任务和提现进度每日重置，奖励资格、有效期和领取状态均以真实后端记录为准。${conditions.countedTasks}</p>
<section class="card stack">
  <header class="head"><h3>新人进阶</h3><small>当前完成 ${done}/${all.length}</small></header>
  ${stages(done, all.length)}
  <p class="row boxed">${nextStep(all.length - done, isOver)}</p>
</section>
<nav class="actions even" aria-label="更多福利">${hasDailyMissions() && pageButton("daily", "每日福利")}${actionButton("hall", "任务大厅", "btn primary")}${pageButton("invite", "邀请好友")}</nav>`;
}

function statusCard() {
  const { days, registeredAt, endsAt, isOver } = newcomerTime();
  // Whole hours, rounded down, are split into days and hours below: 50.5 hours left become 50,
  // shown as 2 days and 2 hours. Past the end the number would be negative, so the text looks at
  // `isOver` first.
  const hours = Math.floor((endsAt - serverNow()) / HOUR_MS);
  // Dashes mean that the invitation state is not read yet; "未绑定" is said only after reading, when
  // there is no inviter. Merging the two would tell invited users for a moment that they have
  // none.
  const inviter = invite.isRead ? (invite.value?.inviter?.publicId ?? "未绑定") : "--";
  return html`<section class="card growth-hero ${isOver && "over"}">
  <header class="head"><h2>注册${days}天内完成</h2><span class="pill">${isOver ? "已过期" : "进行中"}</span></header>
  <p>我的ID：${profile.value?.publicId}\u3000邀请人：${inviter}<br>注册时间：${dateTimeText(registeredAt)}</p>
  <p class="row boxed compact"><span>有效期至 ${dateTimeText(new Date(endsAt).toISOString())}</span><strong>${isOver ? "已过期" : `剩余${Math.floor(hours / 24)}天${hours % 24}小时`}</strong></p>
</section>`;
}

function missionRow(mission: Benefit, isOver: boolean) {
  const { id, title, description, rewardCents, progress, target, leftOver, progressScope } = mission;
  // `leftOver` is looked at first, since a daily mission with progress from yesterday would
  // otherwise be captioned as today's.
  const whatCounts = leftOver ? "昨日已完成" : progressScope === "daily" ? "今日已完成" : "进度";
  // Once time is up the row shows the expired button without asking `missionButton`, and the hints
  // about what is missing go too, as following them would no longer help.
  return html`<li data-mission-id="${id}">
  <div>
    <h4>${title}</h4>
    <p class="fine">${description || "满足条件后可领取"}${mission.requiresWechatBinding && html`<br>微信奖励${promisedText(rewardCents)}`}</p>
    ${progressBar(progress, target)}
    <small>${whatCounts}：${progressText(mission)}\u3000<span class="money">奖励 +${yuanText(rewardCents)}元</span></small>
    ${!isOver && !mission.claimed && whatIsMissing(mission)}
  </div>
  <div>${isOver ? lockedButton("已过期") : missionButton(mission)}</div>
</li>`;
}

/** What keeps a mission from being claimed although its bar may be full */
function whatIsMissing({ prerequisiteMet, requiresWechatBinding, wechatBindingMet }: Benefit) {
  // The two hints are independent and may both show. The one about WeChat needs a mission that
  // requires the binding as well as a user who lacks it.
  return html`${!prerequisiteMet && html`<p class="growth-missing">需先领取上一项奖励</p>`}
${requiresWechatBinding && !wechatBindingMet && html`<p class="growth-missing">需绑定微信 <button type="button" class="link" data-mine-action="bind-wechat">去绑定</button></p>`}`;
}

/** The operator may have taken some of the three missions out. */
function stages(done: number, count: number) {
  // There is one stage more than there are missions, because registering is the first. With three
  // missions and two done, stages 1 to 3 are ticked and the last shows 4; with two missions,
  // "两项达成" drops out and "全部完成" comes third.
  const names = [...["完成注册", "首项福利", "两项达成"].slice(0, count), "全部完成"];
  return html`<ol class="growth-stages">${names.map((name, index) => html`<li class="${done >= index && "on"}"><b>${done >= index ? "✓" : index + 1}</b>${name}</li>`)}</ol>`;
}

function nextStep(remaining: number, isOver: boolean) {
  // Expiry is tested before the remaining count, so a user whose time is up is not sent to the
  // hall to continue.
  if (isOver)
    return html`<span class="fine">新人福利已过期，未完成任务不再计入新人福利</span>${lockedButton("已过期")}`;
  if (remaining > 0) {
    return html`<span class="fine">再完成${remaining}项即可完成全部新人福利</span>${actionButton("hall", "继续完成", "btn small soft")}`;
  }
  return html`<span class="fine">新人福利已全部完成，奖励进度已更新</span>${pageButton("reward", "查看奖励", "btn small soft")}`;
}

/**
 * `key` is a plain string here, so the compiler does not check it; the values passed are all among
 * the `PageKey` names of the feature page.
 */
const pageButton = (key: string, text: string, look = "btn") =>
  html`<button type="button" class="${look}" data-feature-action="open-feature" data-feature-target="${key}">${text}</button>`;
