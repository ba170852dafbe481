/*
 * Draws the invited friends with their totals, a switch between the two levels and a search by ID.
 * One `filter` steers the request, the headings and the empty texts alike. A change replaces the
 * filter, forgets the loaded friends, redraws and only then fetches again; in another order,
 * friends of the old filter could stand under the new heading. The totals come from the invitation
 * state and the list from its own paged source, so a search does not alter the totals.
 */
import type { InviteProgramState, InviteRecord, QualificationReason } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { QUALIFYING_INCOME_CENTS } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { api } from "../client/api";
import { paysForFriends, wechatProof } from "../client/invitation";
import { paged } from "../client/paged";
import { refresh } from "../client/remote";
import { byId } from "../common/dom";
import { html } from "../common/markup";
import { dateTimeText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { thisMonth } from "./boards";
import { redrawFromTop } from "./feature-page";
import { ofInvitations } from "./invitations";
import { actionButton, emptyCard } from "./parts";
import { NO_REWARDS } from "./rule-texts";

type Level = InviteRecord["level"];

/** Outlasts the closing of the page. */
let filter: { level: Level; search: string } = { level: 1, search: "" };

/**
 * The filter is read when a request is made, so it must be replaced before a refresh. An empty
 * search goes out as undefined, not as an empty text.
 */
const friends = paged(({ before }) =>
  api("GET /invites/friends", { query: { level: filter.level, search: filter.search || undefined, before } }),
);

const records = ofInvitations(recordsPage);

export const recordsView: View = {
  kind: "records",
  title: "邀请记录",
  // The page needs both: the invitation state for its totals, the friends for its list.
  read: () => readTogether(records, friends),
  draw: records.draw,
  left: friends.rewind,
};

/**
 * Back to first-level friends without a search. Unlike `filterFriends` it neither redraws nor
 * fetches, which makes it fit for use while the page is not on show.
 */
export function resetFriendFilter() {
  filter = { level: 1, search: "" };
  friends.forget();
}

/**
 * Without a level the current one stays, since the default is evaluated at each call; a new search
 * therefore keeps to the chosen level.
 */
export function filterFriends(search: string, level = filter.level) {
  filter = { level, search };
  friends.forget();
  redrawFromTop();
  // The `value` attribute in the markup sets only a field's default, and an input that has been
  // typed in keeps its own text. Without this line a cleared search could stay visible in the
  // field. It follows the redraw because `recordsPage` draws the field.
  byId<HTMLInputElement>("inviteRecordSearch").value = search;
  void refresh(friends);
}

const levelNames = { 1: "一级好友", 2: "二级好友" };

function recordsPage({ stats }: InviteProgramState) {
  const name = levelNames[filter.level];
  return html`<section class="card growth-overview">
  ${counts("累计推广", stats.level1Count, stats.level2Count)}
  ${counts("今日新增", stats.todayLevel1Count, stats.todayLevel2Count)}
  <section aria-label="推广收益">${[
    html`<h3>推广收益</h3>`,
    html`<p><small>总收益</small> <b class="money">¥${yuanText(stats.rewardCents)}</b></p>`,
    html`<p><small>今日收益</small> <b class="money">¥${yuanText(stats.todayRewardCents)}</b></p>`,
  ]}</section>
</section>
<div class="pair">${levelButton(1, stats.level1Count, "查看一级记录")}${levelButton(2, stats.level2Count, "查看二级记录")}</div>
<form class="growth-search" role="search" data-invite-record-search>
  <span class="control search"><input id="inviteRecordSearch" name="publicId" inputmode="numeric" enterkeyhint="search" maxlength="32"
  autocomplete="off" value="${filter.search}" placeholder="在${name}中输入下级 ID" aria-label="${name}下级 ID"></span>
  <button type="submit" class="btn soft">查找</button>${filter.search && actionButton("clear-invite-search", "清除", "btn quiet")}
</form>
${filter.level === 1 && html`<p class="fine">${whatProofsBring()}</p>`}
${whenRead(friends, friendList)}`;
}

/**
 * While friends pay, this tells what waits for a missing proof; afterwards it says that there are
 * no rewards, but that earlier ones may still depend on the friend's proofs. The page shows it for
 * first-level friends only.
 */
const whatProofsBring = () =>
  paysForFriends()
    ? `微信实名未完成的好友，须${wechatProof()}；在完成三方实名之前，好友的任务不产生分成；每位好友一次的奖励会保留，届时发放。`
    : `${NO_REWARDS}如有好友此前带来的奖励还未发放，请提醒他完成三方实名，其中微信实名须${wechatProof()}。`;

const counts = (title: string, first: number, second: number) =>
  html`<section aria-label="${title}"><h3>${title}</h3><p><small>一级好友</small> <b>${first} 人</b></p><p><small>二级好友</small> <b>${second} 人</b></p></section>`;

/**
 * The count is the level's total, whatever the search. `aria-pressed` needs the word "false" for
 * the other level, hence the `String`.
 */
function levelButton(level: Level, count: number, line: string) {
  const isChosen = level === filter.level;
  return html`<button type="button" class="card growth-level ${isChosen && "on"}" aria-pressed="${String(isChosen)}"
  data-feature-action="invite-level-filter" data-level="${level}"><span><b>${levelNames[level]} ${count} 人</b><small>${line}</small></span></button>`;
}

function friendList() {
  const { level, search } = filter;
  const name = levelNames[level];
  // The order of the cases matters: loaded friends win, then an empty result is put down to the
  // search if there is one, and only without a search does the card say that the level has no
  // friends.
  if (friends.items.length > 0)
    return html`<ul class="card rows">${friends.items.map(friendRow)}</ul>${moreOf(friends)}`;
  if (search) return emptyCard("查", `未找到该${name} ID`, `当前${name}中没有 ID 含“${search}”的记录。`);
  return emptyCard(
    "链",
    `暂无${name}`,
    `${level === 1 ? "本人直接" : "一级好友再"}邀请并绑定的用户会显示在这里。`,
  );
}

/** By its reason, or else by the standing itself. Another server may have more of them. */
const qualifications: Partial<Record<string, string>> = {
  QUALIFIED: "本期已达标",
  RELATION_OUTSIDE_PERIOD: "非本期新增好友",
  PLATFORM_IDENTITY_NOT_VERIFIED: "平台实名未完成",
  WECHAT_REAL_NAME_NOT_VERIFIED: "微信实名未完成",
  ALIPAY_IDENTITY_NOT_VERIFIED: "支付宝实名未完成",
  IDENTITY_BINDINGS_MISMATCH: "三方身份不一致",
  IDENTITY_NOT_COMPLETE: "身份资料未完成",
  IDENTITY_OUTSIDE_PERIOD: "身份完成时间不在本期",
  REGISTRATION_DEVICE_REQUIRED: "缺少注册设备",
  OLD_REGISTRATION_DEVICE: "注册设备重复",
  TASK_REWARD_NOT_ABOVE_MINIMUM: `尚未完成高于${yuanText(QUALIFYING_INCOME_CENTS)}元任务`,
  FIRST_WITHDRAWAL_NOT_PAID: "尚未完成终身首次提现",
  FIRST_WITHDRAWAL_OUTSIDE_PERIOD: "终身首次提现不在本期",
  DUPLICATE_DEVICE_COMMISSION_REVIEW: "设备风险待核验",
  CONFIRMED_FRAUD: "确认作弊不达标",
  INVITEE_ACCOUNT_NOT_ACTIVE: "好友账号已停用",
  RISK_REVIEW_PENDING: "风险待核验",
  SEVERE_RISK: "严重风险不达标",
  qualified: "本期已达标",
  pending_review: "风险待核验",
  not_qualified: "暂未达标",
} satisfies Record<QualificationReason, string> & Record<string, string>;

/**
 * A friend bound in an earlier month whose WeChat proof is missing gets both notes, "非本期新增好友" and
 * then "微信实名未完成". One whose code is already RELATION_OUTSIDE_PERIOD gets that note just once, as
 * the standing.
 */
function friendRow(friend: InviteRecord) {
  const { level, publicId, displayName, boundAt, qualificationReasonCode: code = "" } = friend;
  // Only first-level friends have a standing. An unknown code together with the status
  // `pending_review` still yields "风险待核验"; if neither is known, the standing is undefined.
  const standing = level === 1 && (qualifications[code] ?? qualifications[friend.qualificationStatus ?? ""]);
  // A missing proof comes first, and would hide that even with it he counts no more for this month.
  const isEarlier =
    code.endsWith("_NOT_VERIFIED") && boundAt && chinaMonth(new Date(boundAt)) !== thisMonth();
  // The name falls back to the ID and then to "好友", so the row has a heading even for a friend
  // without either.
  return html`<li class="row" data-public-id="${publicId}">
  <span><b>${displayName || publicId || "好友"}</b><small>${dotted(publicId && `下级 ID ${publicId}`, dateTimeText(boundAt) || "邀请关系已记录", isEarlier && qualifications.RELATION_OUTSIDE_PERIOD, standing)}</small></span>
  <i class="pill ${code === "QUALIFIED" && "ok"}">${levelNames[level]}</i>
</li>`;
}
