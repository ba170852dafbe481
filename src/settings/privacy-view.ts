/*
 * Draws the privacy page as three cards: agreements, data copies and account deletion. All of them
 * take their data from the shared `privacy` value, while `refusedFor` holds the reasons of the
 * last refused deletion apart from it, because a refusal leaves no request to attach them to. The
 * buttons and forms only carry data attributes; the handlers in `privacy-actions.ts` find them by
 * these and call `showRefusal` to change what is drawn here.
 */
import type { DataCopy, DeletionBlocker, DeletionRequest } from "../../contract/privacy";
import { agreementVersion, privacyVersion } from "../../rules/agreements";
import { COOLING_OFF_DAYS, DATA_COPY_HOURS, IDENTITY_REST_DAYS } from "../../rules/deadlines";
import { bountyWithdrawalFee } from "../../rules/money";
import { html } from "../common/markup";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { openService } from "../shell/service-page";
import { forgotLink, passwordField } from "../sign-in/password-field";
import { agreementRows, legalLinks } from "./agreements-view";
import { emptyForms, hero } from "./parts";
import { privacy } from "./privacy";

/** Why the last request for deletion was refused. A toast is gone before all of it is read. */
let refusedFor: DeletionBlocker[] = [];

/**
 * An empty list takes the note away again, which is done before each new attempt.
 */
export function showRefusal(blockers: DeletionBlocker[]) {
  refusedFor = blockers;
  redraw();
}

export function openPrivacy() {
  // Reasons from an earlier visit may no longer hold, so each opening starts without them.
  refusedFor = [];
  openService({ kind: "privacy", title: "隐私政策", draw, read: privacy.read, left: emptyForms });
}

function draw() {
  // A function, so that the cards read `privacy.value` only when `whenRead` asks for them.
  const cards = () => html`${agreementsCard()}${copiesCard()}${deletionCard()}`;
  return html`${hero("eye", "隐私与个人数据", "查看授权记录、导出个人数据，或管理账号生命周期")}${whenRead(privacy, cards, "正在读取真实隐私记录…")}`;
}

function agreementsCard() {
  // The two version fields are there to be read. The handler sends the same imported constants and
  // takes just the checkbox from the form.
  return html`<form class="card settings-card kvl-secondary-card" data-phase6-agreement-form>
  <header><h2>协议授权历史</h2></header>
  ${agreementRows()}
  <div class="pair">
    <label class="field">用户协议版本<input name="userAgreementVersion" value="${agreementVersion}" readonly /></label>
    <label class="field">隐私政策版本<input name="privacyPolicyVersion" value="${privacyVersion}" readonly /></label>
  </div>
  ${legalLinks()}
  <label class="row compact"><input type="checkbox" class="check" name="agreementAccepted" aria-required="true" /><span>我已重新阅读并同意以上版本</span></label>
  <button type="submit" class="btn wide">确认新协议版本</button>
</form>`;
}

function copiesCard() {
  // An empty notice, as in the starting value, falls back to the built-in sentence about the
  // retention time.
  const { retentionNotice, dataExports } = privacy.value;
  return html`<section class="card settings-card kvl-secondary-card">
  <header><h2>个人数据副本</h2><small>${retentionNotice || `数据副本生成后保留${DATA_COPY_HOURS}小时，内容不包含密码、令牌、验证码或第三方密钥。`}</small></header>
  <button type="button" class="btn primary wide" data-phase6-export-create>生成JSON数据副本</button>
  <div data-phase6-export-list>${dataExports.length > 0 ? dataExports.map(copyRow) : html`<p class="kvl-real-empty">暂无数据副本</p>`}</div>
</section>`;
}

function copyRow({ id, requestedAt, expiresAt }: DataCopy) {
  // The id in the button's attribute is what `downloadCopy` later reads from the dataset.
  return html`<div class="row">
  <span><b>JSON · 可下载</b><small>${dotted(`申请 ${secondText(requestedAt)}`, `到期 ${secondText(expiresAt)}`)}</small></span>
  <button type="button" class="btn small soft" data-phase6-export-download="${id}">读取/下载</button>
</div>`;
}

function deletionCard() {
  const { deletion } = privacy.value;
  // Two notes of blockers can appear: one inside `deletionRow`, for a request that exists, and one
  // from `refusedFor`, for an attempt that was turned down. The amount in the last paragraph is
  // the first whole yuan above the minimum: a `minimumCents` of 200 or of 250 would both give 3.
  return html`<form class="card settings-card kvl-secondary-card" data-phase6-deletion-form>
  <header><h2>账号注销</h2></header>
  ${deletion ? deletionRow(deletion) : html`<p class="fine">当前没有账号注销申请</p>`}
  ${passwordField("当前登录密码", "password", "current-password")}
  ${forgotLink}
  <label class="field">注销原因（选填）<textarea name="reason" maxlength="1000" placeholder="帮助我们改进服务"></textarea></label>
  ${blockerNote(refusedFor)}
  <button type="submit" class="btn danger wide">申请注销账号</button>
  <p class="fine">提交前会检查活动任务、未完成报名、提现、申诉和冻结资金。通过检查后进入${COOLING_OFF_DAYS}天冷静期；到期后端会再次检查并依法匿名化。此后一周内仍有未了结的事项，申请将自动撤销。注销后${IDENTITY_REST_DAYS}天内，你的身份信息不能在其他账号实名认证。</p>
  <p class="fine">尚未领取或到账的奖励、剩余的会员时长、未使用的刷新包和置顶等推广库存，以及无法提现的零头（收益不足1元、赏金不足${Math.floor(bountyWithdrawalFee.minimumCents / 100) + 1}元），将在注销时作废。需要退款的，请在注销前联系客服；依法应退的予以退还。</p>
</form>`;
}

/**
 * `deletionRow` looks the status up here, so a new status needs its text too.
 */
const statusTexts = { pending: "待复核", blocked: "暂缓执行", cancelled: "已撤销", executed: "已注销" };

function deletionRow({ id, status, requestedAt, earliestExecutionAt, blockers }: DeletionRequest) {
  // Only these two can still be withdrawn. A cancelled or executed request is shown without the
  // button.
  const isOpen = status === "pending" || status === "blocked";
  return html`<div class="row">
  <span><b>注销申请 · ${statusTexts[status]}</b><small>申请 ${secondText(requestedAt)}</small><small>最早执行 ${secondText(earliestExecutionAt)}</small></span>
  ${isOpen && html`<button type="button" class="btn small soft" data-phase6-deletion-cancel="${id}">撤销申请</button>`}
</div>${blockerNote(blockers)}`;
}

function blockerNote(blockers: DeletionBlocker[]) {
  // A blocker counted twice reads as its message followed by （2）. The lines share one paragraph
  // and are parted by line breaks. Without blockers the result is false, and the note is left out.
  const lines = blockers.map(({ message, count }) => `${message}（${count}）`);
  return lines.length > 0 && html`<p class="note lines">${lines.join("\n")}</p>`;
}
