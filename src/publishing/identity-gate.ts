/*
 * Shows in the publisher's dialog that real-name verification comes before publishing, and leads
 * on to the page for it. Opening the gate marks the dialog and its card, and the dialog's `left`
 * callback takes the marks off again. The button only works once startIdentityGate has put its
 * listener on the dialog.
 */
import { byId, icon, onInside } from "../common/dom";
import { html } from "../common/markup";
import { closeDialog, openDialog } from "../shell/dialog";
import { openEntry } from "../shell/entries";

export function openIdentityGate() {
  openDialog({ title: "悬赏主实名认证", draw, left: () => markGate(false) });
  markGate(true);
}

export function startIdentityGate() {
  onInside(byId("publisherDialog"), "click", "[data-publisher-identity-now]", () => {
    closeDialog();
    // Nothing to do on return: the page opens over the form, which then shows again.
    openEntry("real-name", { returnTo: () => {} });
  });
}

function markGate(isGate: boolean) {
  const { dataset } = byId("publisherDialog");
  byId("publisherDialogCard").classList.toggle("publisher-identity-gate-card", isGate);
  // The attribute is deleted, not set to "false": a selector that asks only for its presence would
  // still match.
  if (isGate) dataset.publisherIdentityGate = "true";
  else delete dataset.publisherIdentityGate;
}

function draw() {
  return html`<header><i class="glyph">${icon("shield")}</i><small>发布资格验证</small></header>
<p>完成实名认证后才能进入任务发布流程，同时保障账户资金与任务交易安全。</p>
<ul class="stats boxed">
  <li><b>一次认证</b><small>长期有效</small></li>
  <li><b>实名发布</b><small>提升信任</small></li>
  <li><b>资金保护</b><small>安全结算</small></li>
</ul>
<div class="actions even">
  <button type="button" class="btn" data-publisher-identity-later data-publisher-dialog="close">以后再说</button>
  <button type="button" class="btn primary" data-publisher-identity-now>马上认证</button>
</div>`;
}
