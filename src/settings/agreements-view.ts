/*
 * Lists the platform's current rules and the account's own agreement records, and opens the full
 * text of a rule or legal document on a page of its own. Both sources are read together when the
 * list opens. Clicks are matched by data attributes within one page element, so startAgreements
 * must have run before the rows and links respond. The record rows and the legal links are
 * exported, so other views can show them too.
 */
import type { ContentItem } from "../../contract/content";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { rules } from "../publisher/rules";
import { dotted } from "../shell/dotted";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { notify } from "../shell/toast";
import { legalSections, legalTexts } from "../sign-in/agreements";
import { readOperator } from "../sign-in/operator";
import { hero } from "./parts";
import { privacy } from "./privacy";

export function openAgreements() {
  openService({
    kind: "settings-agreement",
    title: "用户协议",
    // Only the rules hold back the page as a whole; the records further down wait for privacy in a
    // whenRead of their own.
    draw: () => whenRead(rules, draw, "正在读取协议内容…"),
    read: () => readTogether(rules, privacy),
  });
}

export function startAgreements() {
  // The handlers are bound to the page element and not to the buttons, so rows drawn later need no
  // binding of their own.
  const page = byId("kvlRealServicePage");
  onInside(page, "click", "[data-kvl-agreement-index]", ({ dataset }) =>
    openRule(Number(dataset.kvlAgreementIndex)),
  );
  onInside(page, "click", "[data-settings-legal]", ({ dataset }) =>
    openLegalText(dataset.settingsLegal ?? ""),
  );
}

function draw() {
  const { items } = rules;
  return html`${hero("document", "协议与平台规则", "查看当前有效内容，以及当前账号保存的协议授权记录")}
<section class="card settings-card">
  <header><h2>当前有效内容</h2><i class="pill">${items.length}项</i><small>内容由平台正式内容接口返回</small></header>
  <div class="type-fixed">${items.length > 0 ? items.map(ruleRow) : html`<p class="kvl-real-empty">暂无已发布协议内容</p>`}${moreOf(rules)}</div>
</section>
<section class="card settings-card">
  <header><h2>我的授权记录</h2><small>只展示当前真实账号的授权历史</small></header>
  ${whenRead(privacy, () => agreementRows(html`<i class="pill ok">已记录</i>`))}
  ${legalLinks()}
</section>`;
}

function ruleRow({ title, summary, content, publishedAt }: ContentItem, index: number) {
  // The preview is the first 90 code points of the summary, or of the content if the summary is
  // empty. Cutting by code point keeps a character outside the basic plane whole.
  return html`<button type="button" class="row" data-kvl-agreement-index="${index}">
  <span><b>${title || "平台规则"}</b><small>${secondText(publishedAt)}</small><span class="fine">${[...(summary || content)].slice(0, 90).join("")}</span></span>${icon("next", "small")}
</button>`;
}

/**
 * The badge, if given, is repeated in each row; without records one line says that there are none.
 */
export function agreementRows(badge?: Markup) {
  const rows = privacy.value.agreements.map(
    ({ type, version, source, acceptedAt }) =>
      html`<div class="row" data-phase6-agreement-record>${[
        html`<span><b>${type === "user_agreement" ? "用户协议" : "隐私政策"} ${version}</b><small>${dotted(source, secondText(acceptedAt))}</small></span>`,
        badge,
      ]}</div>`,
  );
  return html`<div>${rows.length > 0 ? rows : html`<p class="kvl-real-empty" data-phase6-agreement-record>暂无协议授权记录</p>`}</div>`;
}

export const legalLinks = () =>
  html`<p class="fine">阅读全文：<button type="button" class="link" data-settings-legal="agreement">《用户协议》</button><button type="button" class="link" data-settings-legal="privacy">《隐私政策》</button></p>`;

/** By its place: a document may have no name. */
function openRule(index: number) {
  // The index dates from when the row was drawn. If the list has become shorter since, there may
  // be no rule at that place, and the user is asked to go back.
  const rule = rules.items[index];
  if (!rule) return notify("协议内容已更新，请返回重试");
  const { id, publishedAt } = rule;
  // Title and text are taken once, at the click, so the open page keeps showing the chosen rule
  // even if the list is read again.
  const title = rule.title || "平台规则";
  const text = rule.content || rule.summary;
  openService({
    kind: "settings-agreement-detail",
    id,
    title,
    draw: () =>
      html`${hero("document", title, secondText(publishedAt))}<article class="card stack" tabindex="0">${text.split("\n").map(ruleLine)}</article>`,
  });
}

/**
 * A line that starts with Chinese numerals and "、" becomes a heading: "十二、" does, while "12、" or
 * "（一）" stays a paragraph.
 */
const ruleLine = (line: string) =>
  /^[一二三四五六七八九十]+、/.test(line) ? html`<h2>${line}</h2>` : html`<p class="fine">${line}</p>`;

function openLegalText(id: string) {
  const text = legalTexts[id];
  // An id without an entry in legalTexts opens nothing.
  if (!text) return;
  openService({
    kind: "settings-agreement-detail",
    id,
    title: text.title,
    draw: () => html`<article class="stack" tabindex="0">${legalSections(text)}</article>`,
    read: readOperator,
  });
}
