/*
 * Draws the page of official activities and their announcement, and opens the activity that is
 * clicked. The list joins the activities read from the server with that of the invitation
 * programme, which is put together in the client while the programme pays. startActivities puts
 * the click handlers on the service page itself, where they go by data attributes, so the drawing
 * functions attach no listeners. openedLast carries the choice made in the list over to the
 * announcement.
 */
import type { OfficialActivity } from "../../contract/activities";
import { api } from "../client/api";
import { invite, paysForFriends } from "../client/invitation";
import { remote } from "../client/remote";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { cardHead } from "../shell/card-head";
import { dotted } from "../shell/dotted";
import { openEntry } from "../shell/entries";
import { readTogether, whenRead } from "../shell/lists";
import { openService, servicePage } from "../shell/service-page";
import { activityPill } from "./parts";
import { openReferral, REFERRAL_ID, referralActivity } from "./referral";
import { openRefundActivity } from "./refund";

/**
 * The invitation programme's activity is added by listed, so one of the same id from the server
 * would appear twice.
 */
const neverListed = [REFERRAL_ID, "membership-full-refund"];

const refundActivities = remote(async () => {
  const { items } = await api("GET /official-activities");
  // An activity without entryEnabled is shown; only an explicit false hides it.
  return items.filter(({ id, entryEnabled }) => entryEnabled !== false && !neverListed.includes(id));
}, []);

/** That of the invitation programme runs as long as the programme. */
const listed = () => [...refundActivities.value, ...(paysForFriends() ? [referralActivity()] : [])];

/** The announcement is that of the activity opened last. */
let openedLast = "";

export function openActivities() {
  openService({
    kind: "official-activities",
    title: "官方活动",
    // The invitation programme is read as well, since it decides whether its activity is in the
    // list.
    read: () => readTogether(refundActivities, invite),
    draw: drawList,
    headButton: () =>
      html`<button type="button" class="kvl-official-head-action" data-kvl-official-announcement aria-label="活动公告">活动公告</button>`,
  });
}

export function startActivities() {
  const page = byId("kvlRealServicePage");
  onInside(page, "click", "[data-kvl-official-activity]", ({ dataset }) => {
    // Kept before the page opens, because drawAnnouncement looks the activity up by it.
    openedLast = dataset.kvlOfficialActivity ?? "";
    // The invitation activity has its own page; any other id goes to the refund page.
    if (openedLast === REFERRAL_ID) openReferral();
    else openRefundActivity(openedLast);
  });
  // No id is passed on, as the announcement can be opened from the list before an activity was
  // chosen.
  onInside(page, "click", "[data-kvl-official-announcement]", () =>
    openService({ kind: "official-activity-announcement", title: "活动公告", draw: drawAnnouncement }),
  );
  onInside(page, "click", "[data-kvl-official-invite]", () => leaveFor("invite"));
  onInside(page, "click", "[data-kvl-official-membership]", () => leaveFor("yearly-membership"));
}

function leaveFor(entry: string) {
  servicePage.close();
  openEntry(entry);
}

function pageHead(eyebrow: string, title: string, line: string): Markup {
  return html`<header class="summary"><div><small>${eyebrow}</small><h2>${title}</h2><p class="fine">${line}</p></div></header>`;
}

function drawList(): Markup {
  // Until the server's activities are read their list is empty, so the number may grow once they
  // arrive. Upcoming and ended ones are listed but not counted.
  const running = listed().filter(({ status }) => status === "active");
  // The invitation row stands outside whenRead and so does not wait for the server's activities.
  // The text for an empty list waits for isRead; without that it would claim there are none while
  // they are still being read.
  return html`${pageHead("OFFICIAL EVENTS", "平台官方活动", "活动资格、参与进度与奖励记录统一由平台管理")}
<section class="card">
  ${cardHead("全部活动", "进入活动详情查看当前规则", html`<i class="pill">${running.length} 项进行中</i>`)}
  ${whenRead(refundActivities, () => html`${refundActivities.value.map(activityRow)}`)}
  ${paysForFriends() && activityRow(referralActivity())}
  ${refundActivities.isRead && listed().length === 0 && html`<p class="empty">暂无活动，新活动会显示在这里</p>`}
</section>`;
}

/**
 * The id in the data attribute is what the click handler reads, so it has to be the activity's
 * own.
 */
function activityRow(activity: OfficialActivity): Markup {
  const { id, title, summary, categoryLabel } = activity;
  return html`<button type="button" class="row activity-row" data-kvl-official-activity="${id}">
  <i class="glyph" aria-hidden="true">${id === REFERRAL_ID ? "推" : "惠"}</i>
  <span><span class="activity-name"><b>${title}</b>${activityPill(activity)}</span><span class="fine">${summary}</span><small>${dotted(categoryLabel || "会员活动", "规则以活动详情为准")}</small></span>
  ${icon("next", "small")}
</button>`;
}

function drawAnnouncement(): Markup {
  const announced = listed().filter(({ announcement }) => announcement);
  // The activity opened last comes first, even if it has ended. If it has no announcement, the
  // first active one that has is shown instead, and if there is none, the text below says so.
  const activity =
    announced.find(({ id }) => id === openedLast) ?? announced.find(({ status }) => status === "active");
  if (!activity?.announcement) return html`<p class="kvl-real-empty">活动公告暂未发布</p>`;
  // An empty title falls back to the activity's name, and an empty statusLabel, as the invitation
  // activity has, to the usual word for its status.
  const { title, publisher, statusLabel, items, footer } = activity.announcement;
  return html`${pageHead("OFFICIAL NOTICE", activity.title, "当前活动规则公告")}
<article class="card">
  ${cardHead(title || activity.title, `发布方：${publisher}`, activityPill(activity, statusLabel))}
  ${items.map(({ label, value }) => html`<p class="row"><span><small>${label}</small>${value}</span></p>`)}
  <small>${footer}</small>
</article>`;
}
