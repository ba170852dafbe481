/*
 * Shows the number of unread notices on the console's bell, lists the administrator's own notices
 * in a drawer, and marks them as read. `kept` holds the filters in force, and `notices` reads them
 * anew for every request, so they must be stored before the list is read. `unread` is a separate
 * count that feeds both the bell and the drawer's tag. Marking refreshes the list and the count
 * together, so that the two do not drift apart.
 */
import type { NoticeSubject, Notification } from "../../../contract/notifications";
import { ownUserId } from "../../client/account";
import { api, type QueryOf } from "../../client/api";
import type { Action } from "../../client/area";
import { paged } from "../../client/paged";
import { refresh, remote } from "../../client/remote";
import { byId } from "../../common/dom";
import { html } from "../../common/markup";
import { statusMessage } from "../../common/problem";
import { whenRead } from "../../shell/lists";
import { drawsItself } from "../../shell/redraw";
import { notify } from "../../shell/toast";
import { consoleElement, isConsoleShown, onConsole, whenConsoleCloses } from "../frame/console";
import { closeDrawer, openDrawer } from "../frame/drawer";
import { choiceOf } from "../frame/editors";
import { choiceFilter, filterForm, filtersOf, textFilter } from "../frame/forms";
import { type Mode, modes } from "../frame/modes";
import { card, listOr, pageLink, tabs } from "../frame/parts";
import { codes, recordRow } from "../frame/records";
import { timeText } from "../frame/texts";

/** The bell, and the administrator's own notices in the drawer. */
export function startNotices() {
  drawsItself(consoleElement(), drawBell);
  whenConsoleCloses(() => {
    // Makes the next drawing of the bell in an open console count at once, without waiting for the
    // interval to pass.
    countedAt = 0;
  });
  onConsole("click", "[data-admin-notifications]", () => openNotices());
  onConsole("click", "[data-phase6-admin-notice-status]", ({ dataset }) =>
    openNotices({ status: choiceOf(statuses, dataset.phase6AdminNoticeStatus) ?? "all" }),
  );
  onConsole("submit", "[data-phase6-admin-notice-filter]", (form) => openNotices(filtersOf(form)));
  onConsole("click", "[data-phase6-admin-notice-more]", () =>
    notices.readMore().catch((error) => notify(statusMessage(error))),
  );
  // On a phone it would cover the page that the link opens.
  onConsole("click", "#kvlAdminDrawer [data-admin-tab]", ({ dataset }) => {
    closeDrawer();
    // Who only looks is asked for no password, and is told of no failure: the notice stays unread.
    if (dataset.unreadNotice) markRead(dataset.unreadNotice, { isAside: true }).catch(() => {});
  });
}

export const noticeActions: Action[] = [
  {
    control: "[data-phase6-admin-notice-id]",
    run: ({ dataset }) => markRead(dataset.phase6AdminNoticeId),
  },
  { control: "[data-phase6-admin-notice-read-all]", run: markAllRead },
];

type Filters = QueryOf<"GET /admin/notifications">;

const statuses = { all: "全部", unread: "未读", read: "已读" };
/**
 * The user's id is kept beside the filters so that, after a change of account, the next opening
 * does not take over the other user's choice.
 */
let kept: { userId: string; filters: Filters } = { userId: "", filters: {} };

/**
 * `before` marks where the next, older page begins. It only fits the filters it was obtained with,
 * which is why `openNotices` forgets the list whenever it sets them.
 */
const notices = paged(({ before }) =>
  api("GET /admin/notifications", { query: { ...kept.filters, limit: 20, before } }),
);
const unread = remote(async () => (await api("GET /admin/notifications/unread-count")).count, 0);

const COUNT_EVERY_MS = 15_000;
let countedAt = 0;

/**
 * There is no timer here: the count is asked for when the bell is drawn and the last one is more
 * than 15 seconds old. A drawing after 10 seconds reuses the old number, one after 16 seconds asks
 * again. Until the answer comes the bell shows the previous count.
 */
function drawBell() {
  if (isConsoleShown() && Date.now() - countedAt > COUNT_EVERY_MS) {
    // Set before the request, not after it, so that further drawings while it is under way do not
    // each start another.
    countedAt = Date.now();
    void refresh(unread);
  }
  const bell = byId("kvlAdminBell");
  bell.dataset.count = String(unread.value);
  bell.title = `管理通知：${unread.value} 条未读`;
  bell.classList.toggle("has-unread", unread.value > 0);
}

function openNotices(changes: Filters = {}) {
  const userId = ownUserId();
  // Later parts win: first the default status, then the kept filters if the user is the same, then
  // the changes. Kept `unread` with a type, changed by `{ status: "read" }`, gives `read` with
  // that same type. For another user the middle part is `false`, which spreads to nothing.
  kept = { userId, filters: { status: "all", ...(kept.userId === userId && kept.filters), ...changes } };
  // Must come before the drawer is drawn, or items found with the former filters would appear
  // under the new ones.
  notices.forget();
  openDrawer({ title: () => "管理员通知", draw: drawNotices });
  void refresh(notices, unread);
}

function drawNotices() {
  const { status = "all", severity, type, entityType } = kept.filters;
  return card(
    {
      title: "管理员个人通知",
      note: "只包含 audience=admin 的待办，与普通用户通知完全隔离",
      tag: `${unread.value} 未读`,
    },
    filterForm(
      "data-phase6-admin-notice-filter",
      choiceFilter("severity", "全部级别", codes("info", "success", "warning", "critical"), severity),
      textFilter("type", "通知类型", type),
      textFilter("entityType", "对象类型", entityType),
    ),
    tabs("data-phase6-admin-notice-status", statuses, status),
    html`<button type="button" class="btn small" data-phase6-admin-notice-read-all>全部标记已读</button>`,
    whenRead(notices, () => html`${listOr(notices.items, noticeRow, "暂无管理员通知")}`),
    notices.hasMore &&
      html`<button type="button" class="btn quiet wide" data-phase6-admin-notice-more>加载更早通知</button>`,
  );
}

/** Where it is decided what they are about. A warning about the platform itself is about nothing. */
const decidedOn: Partial<Record<NoticeSubject, Mode>> = {
  identity_verification: "users",
  binding: "users",
  task: "appeals",
  order_dispute: "appeals",
  device_case: "appeals",
  withdrawal: "appeals",
  report: "compliance",
  task_violation: "compliance",
  support_ticket: "support",
};

function noticeRow({ id, title, severity, data, body, readAt, createdAt }: Notification) {
  // A notice may come without `data`, and not every subject has a page in `decidedOn`. In both
  // cases the notice is shown without a link.
  const page = data && decidedOn[data.entityType];
  const notice = recordRow(
    html`data-phase6-admin-notice-id="${id}"`,
    title,
    html`${severity} · ${data?.entityType ?? "-"} ${data?.entityId}<br><span class="kvl-admin-message">${body}</span>`,
    timeText(createdAt),
    !readAt,
  );
  // The link carries the id only while the notice is unread, so following it from a notice already
  // read sends nothing.
  return html`${notice}${page && pageLink(page, `前往“${modes[page][0]}”`, html`data-unread-notice="${!readAt && id}"`)}`;
}

/**
 * A failure is passed on to the caller, and the refresh is then skipped. The link in the drawer
 * ignores the failure.
 */
async function markRead(id = "", { isAside = false } = {}) {
  await api("POST /admin/notifications/:id/read", { id, body: {}, isAside });
  void refresh(notices, unread);
}

async function markAllRead() {
  if (!confirm("确认将当前管理员的全部管理通知标记为已读吗？")) return;
  // What has come since the list was read stays unread; a filtered list does not tell what that is.
  const { status, ...narrowing } = kept.filters;
  // Yields the first notice of the list only if the status is not `read` and no other filter is
  // set. With a severity chosen, or with an empty list, the result is falsy and the request goes
  // out without `throughId`.
  const newest = status !== "read" && !Object.values(narrowing).some(Boolean) && notices.items[0];
  await api("POST /admin/notifications/read-all", { body: newest ? { throughId: newest.id } : {} });
  notify("管理员通知已全部标记为已读");
  void refresh(notices, unread);
}
