/*
 * Lets the user choose a category and opens the form for it. `draw` builds the buttons from
 * `groups`, and one listener set by `startTypePage` handles them all by their data attribute. A
 * press first settles whether the user is verified, then opens either the identity gate or the
 * form. An unread profile does not block the way.
 */
import { taskCategories } from "../../contract/choices";
import type { TaskCategory } from "../../contract/common";
import { profile } from "../client/account";
import { refresh } from "../client/remote";
import { byId, icon, onInside } from "../common/dom";
import { html } from "../common/markup";
import { publisherPage } from "../publisher/publisher-page";
import { setOut } from "../shell/place";
import { newForm } from "./form";
import { openForm, rulesButton } from "./form-screen";
import { openIdentityGate } from "./identity-gate";
import { keptOr } from "./kept-forms";

export function openTypePage() {
  publisherPage.open({ kind: "publish-types", title: "选择发布类型", headButton: rulesButton, draw });
}

export function startTypePage() {
  onInside(byId("publisherPage"), "click", "[data-publisher-type-choice]", async ({ dataset, classList }) => {
    // Called before the first wait; its answer afterwards tells whether the press still counts,
    // and if not, neither gate nor form opens.
    const isStillWanted = setOut();
    classList.add("busy");
    // The user may have been verified since the profile was read.
    if (isUnverified() || !profile.isRead) await refresh(profile);
    classList.remove("busy");
    if (!isStillWanted()) return;
    // Asked again because the refresh above may have changed the profile.
    if (isUnverified()) return openIdentityGate();
    // Looking the attribute up in the list turns a loose string into a typed category; a value
    // that is not in it becomes "其他".
    const category = taskCategories.find((name) => name === dataset.publisherTypeChoice) ?? "其他";
    openForm(await keptOr(newForm(category)));
  });
}

/** If the profile could not be read, the server decides when the task is sent. */
const isUnverified = () => profile.value !== null && profile.value.realNameStatus !== "verified";

/**
 * The keys of `icons` are the categories themselves and their order is the order of the buttons.
 * The type rejects an unknown category but does not notice one that no group contains.
 */
const groups: { title: string; description: string; icons: Partial<Record<TaskCategory, string>> }[] = [
  {
    title: "高价值任务",
    description: "流程较完整，适合需要多步核验的任务",
    icons: { 下载体验: "cloud", 认证绑卡: "shield", 电商相关: "bag", 游戏试玩: "game" },
  },
  {
    title: "简单任务",
    description: "步骤精简，适合快速完成的轻量需求",
    icons: { 简单帮忙: "help", 网页注册: "user-plus" },
  },
  {
    title: "其他任务",
    description: "适合持续跟进或暂未归类的需求",
    icons: { 后续回收: "recycle", 其他: "grid" },
  },
];

function draw() {
  // The category is both the visible text and the attribute value that the click listener compares
  // with `taskCategories`, so it must stay unchanged here.
  const choice = ([category, name]: [string, string]) =>
    html`<button type="button" data-publisher-type-choice="${category}"><i class="glyph">${icon(name)}</i>${category}</button>`;
  return html`${groups.map(
    ({ title, description, icons }) => html`<section class="card publishing-types">
  <header class="head"><h2>${title}</h2><small>${description}</small></header>
  <div class="entries">${Object.entries(icons).map(choice)}</div>
</section>`,
  )}
<section class="card publishing-types">
  <header class="head"><h2>发布前请确认</h2><small>提交时以后端校验为准</small></header>
  <ol class="fine">
    <li>发布资格、会员额度、账户状态和钱包余额均由真实后端校验。</li>
    <li>单份赏金须达到该任务类型的后台最低发布价，未达标不能提交审核。</li>
    <li>禁止发布违法低俗、诱导私下交易或收集敏感信息的任务内容。</li>
    <li>提交平台审核后按真实赏金与服务费支付。</li>
  </ol>
</section>`;
}
