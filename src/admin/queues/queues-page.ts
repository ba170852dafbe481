/*
 * Puts six queues on one console page, below a user search and the takedown form, and wires what
 * is pressed there. openQueues drops old state, then lets consolePage read everything and call
 * drawQueues. The names in `sections` tie the page together: they are keys of `queues`, values of
 * the jump buttons and endings of the headings' ids. The search keeps its state in `searched` and
 * `found`, which the submit handler, the page's reading and the drawing share.
 */
import type { AdminUser } from "../../../contract/admin/users";
import { systemConfig } from "../../client/account";
import { api } from "../../client/api";
import { refresh, remote } from "../../client/remote";
import { byId } from "../../common/dom";
import { html, type MarkupValue } from "../../common/markup";
import { whenRead } from "../../shell/lists";
import { onConsole, whenConsoleCloses } from "../frame/console";
import { textsOf } from "../frame/forms";
import type { Mode } from "../frame/modes";
import { consolePage } from "../frame/page";
import { card, coded, listOr, row } from "../frame/parts";
import { timeText, whoText } from "../frame/texts";
import { forgetListed } from "../tasks/tasks-page";
import { dispositionButtons } from "../users/dispositions";
import { appealQueue, reportQueue } from "./complaints";
import { listingQueue } from "./listings";
import { forgetQueues, queues, readQueues } from "./queues";
import { takedownForm, takedownQueue } from "./takedowns";
import { withdrawalQueue } from "./withdrawals";

/** All queues on one page, under whichever heading of the sidebar led there. */
export function openQueues(mode: Mode) {
  // The state of an earlier visit goes before the page asks and draws: forgetQueues puts new,
  // unread queues in place, which readQueues then fills.
  searched = "";
  forgetQueues();
  consolePage({
    mode,
    loading: "正在读取真实管理队列…",
    failure: "读取失败",
    first: {},
    // The configuration says whether a withdrawal to WeChat can be paid, and may be older than this page.
    ask: () => Promise.all([readQueues(), searched && found.read(), refresh(systemConfig)]),
    draw: drawQueues,
  }).open();
}

export function startQueues() {
  onConsole("submit", "[data-admin-user-search]", (form) => {
    // Set before the refresh, because the request of `found` reads `searched` when it runs. The
    // old result is forgotten in between, so that it can't stand under the new search.
    searched = textsOf(form).q ?? "";
    found.forget();
    if (searched) void refresh(found);
  });
  onConsole("click", "[data-admin-queue]", ({ dataset }) =>
    byId(`kvlAdminQueue-${dataset.adminQueue}`).scrollIntoView(),
  );
  whenConsoleCloses(() => {
    forgetQueues();
    forgetListed();
    found.forget();
  });
}

/**
 * The order here is the order on the page. A queue missing from this table would still be read by
 * readQueues, but never drawn.
 */
const sections: [name: keyof typeof queues, heading: string, draw: () => MarkupValue][] = [
  ["takedowns", "任务违规整改/申诉", takedownQueue],
  ["dispositions", "用户处置历史", dispositionHistory],
  ["listings", "任务上架审核", listingQueue],
  ["appeals", "申诉复核", appealQueue],
  ["reports", "举报工单", reportQueue],
  ["withdrawals", "提现复核", withdrawalQueue],
];

function drawQueues() {
  return [
    // These buttons scroll to a queue: the withdrawals may stand below two hundred listings.
    html`<nav class="kvl-ops-tabs chips" aria-label="队列">${sections.map(
      ([name, heading]) => html`<button type="button" data-admin-queue="${name}">${heading}</button>`,
    )}</nav>`,
    userSearch(),
    takedownForm(),
    sections.map(
      ([name, heading, draw]) =>
        html`<h2 class="kvl-admin-heading" id="kvlAdminQueue-${name}">${heading}</h2>${draw()}`,
    ),
  ];
}

/**
 * Read by the arrow below at each request, not when `found` is made, so one remote serves every
 * search.
 */
let searched = "";
const found = remote(
  async () => (await api("GET /admin/users", { query: { q: searched, limit: 20 } })).items,
  [],
);

function userSearch() {
  const userRow = (user: AdminUser) =>
    row(whoText(user), html`${user.phone} · ${coded(user.status)}`, dispositionButtons(user, "历史", "处置"));
  // A function, handed to whenRead uncalled: the list is not built by this line.
  const users = () => html`${listOr(found.value, userRow, "未找到用户")}`;
  return card(
    { title: "用户查询与违规处置" },
    html`<form class="kvl-admin-inline-form" data-admin-user-search>${[
      html`<input name="q" required maxlength="200" aria-label="查询用户" placeholder="6位用户号、手机号或昵称">`,
      html`<button type="submit" class="btn primary">查询</button>`,
    ]}</form>
<div id="kvlAdminUserResults">${searched && whenRead(found, users, "正在查询…")}</div>`,
  );
}

/**
 * The request in queues.ts asks for up to 200 entries; the first 30 are shown, in the order of the
 * reply.
 */
function dispositionHistory() {
  return html`<section class="kvl-admin-card">${listOr(
    queues.dispositions.value.items.slice(0, 30),
    ({ user, action, reason, createdAt }) =>
      row(whoText(user), html`${coded(action)} · ${reason} · ${timeText(createdAt)}`),
    "暂无用户处置历史",
  )}</section>`;
}
