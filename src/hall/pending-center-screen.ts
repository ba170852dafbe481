/*
 * Runs the floating buttons on home and hall and the page 待处理中心 with its orders, reviews and
 * conversations. The open applications feed the badge on home, the count in the hall and the
 * number on the page, each drawn anew with its own screen. The countdown to the next daily
 * missions is written every second as well as on a redraw. Opening the page also asks for the
 * unread counts, without waiting for them.
 */
import { startOfChinaDay } from "../../rules/china-time";
import { statusOf } from "../applications/application-texts";
import { openApplicationsPage, openWaitingApplications } from "../applications/applications-screen";
import { conversationList, conversations } from "../chat/conversations";
import { syncUnreadCounts } from "../chat/unread-counts";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { openDetail, openTask } from "../detail/detail-screen";
import { openEntry } from "../shell/entries";
import { everySecond } from "../shell/every-second";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";
import { openApplications } from "../tasks/applications";
import { anyTaskToTake } from "../tasks/hall-filter";

/** The buttons that float over home and hall, and 待处理中心, to which one of them leads. */
export function startPendingCenter() {
  const page = byId("pendingCenterPage");
  drawsItself(page, drawPendingCenter);
  byId("pendingCenterBack").addEventListener("click", () => closeLayer(page));
  onInside(page, "click", '[data-pending-center="orders"]', openWaitingApplications);
  onInside(page, "click", '[data-pending-center="reviews"]', () => openEntry("publish-center"));

  drawsItself(byId("home"), () => setCount("homePendingCount", openApplications().length));
  byId("homePendingOrders").addEventListener("click", openPendingCenter);
  byId("homeQuickEarn").addEventListener("click", earnQuickly);

  drawsItself(byId("hall"), drawOngoing);
  everySecond(byId("hall"), writeDailyCountdown);
  byId("hallDailyBenefit").addEventListener("click", () => openEntry("daily"));
  byId("hallMyOrders").addEventListener("click", () => openApplicationsPage("doing"));
}

function openPendingCenter() {
  openLayer(byId("pendingCenterPage"));
  // Set after the layer is open, since an element that is not displayed takes no scroll position.
  byId("pendingCenterBody").scrollTop = 0;
  // What was written since the last synchronisation
  void syncUnreadCounts();
}

/**
 * The timer that gives the button its usual label back.
 */
let nothingToEarn: number | undefined;

/** Opens any task that the worker could take now, but not the last one again while there is another. */
function earnQuickly() {
  // The first call leaves out the task opened last; the second allows it, so it comes back only
  // when nothing else can be taken.
  const task = anyTaskToTake(openTask()?.id) ?? anyTaskToTake();
  if (task) return openDetail(task.id);
  const label = byId("homeQuickEarnText");
  label.textContent = "暂无任务";
  // Another tap starts the 1200 ms afresh; without this, the earlier timer would take the message
  // away too soon.
  clearTimeout(nothingToEarn);
  nothingToEarn = window.setTimeout(() => (label.textContent = "立即赚钱"), 1200);
}

function drawOngoing() {
  const ongoing = openApplications().filter((application) => statusOf(application) === "doing").length;
  setCount("hallMyOrdersCount", ongoing);
  byId("hallMyOrders").setAttribute(
    "aria-label",
    ongoing ? `进入我的报名，${ongoing}个任务进行中` : "进入我的报名",
  );
  // Written here too, so that a redraw does not leave an old time standing until the next second.
  writeDailyCountdown();
}

/** Daily missions begin anew at midnight in China. */
function writeDailyCountdown() {
  const now = serverNow();
  // The start of the day that holds the moment 24 hours from now is the coming midnight. At 21:15
  // in China it is 2 hours 45 minutes away.
  const next = startOfChinaDay(new Date(now + DAY_MS)).getTime();
  // The remaining time is treated as a moment after the epoch, so the clock part of its UTC text
  // is the duration: 9,900,000 ms gives 02:45:00, whatever time zone the device is in.
  byId("hallDailyCountdown").textContent = new Date(next - now).toISOString().slice(11, 19);
}

const DAY_MS = 86_400_000;

function setCount(badgeId: string, count: number) {
  const badge = byId(badgeId);
  badge.textContent = countText(count);
  // At zero the badge is hidden, though its text is still written.
  show(badge, count > 0);
}

/**
 * 99 is shown as it is, 100 as "99+", which keeps the badge narrow.
 */
const countText = (count: number) => (count > 99 ? "99+" : String(count));

/**
 * Counts all open applications, as the badge on home does, whereas the hall counts just those in
 * the state "doing".
 */
function drawPendingCenter() {
  const open = openApplications().length;
  draw(
    byId("pendingCenterBody"),
    html`<div class="pair">
  <button type="button" class="card" data-pending-center="orders"><i class="glyph">${icon("hall")}</i><span><b>我的接单</b><small>进入我的报名</small></span>${open > 0 && html`<i class="badge">${countText(open)}</i>`}</button>
  <button type="button" class="card" data-pending-center="reviews"><i class="glyph">${icon("check")}</i><span><b>任务审核</b><small>进入发布/管理悬赏进行中</small></span></button>
</div>
<section class="card rows pending-center-list-card kvl-task-conversation-card">
  <header class="head"><h2>任务会话</h2><small>${conversations.value.length} 个会话</small></header>
  ${conversationList()}
</section>`,
  );
}
