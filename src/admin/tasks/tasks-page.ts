/*
 * Defines the console page that lists tasks: the filters become the query, the reply becomes a
 * table with a pager, and each row gets a button for the task's details. A successful read also
 * leaves its rows in a module variable for use elsewhere. Importers can read that variable but not
 * assign it, so they empty it through the function exported for that.
 */
import type { AdminTask } from "../../../contract/admin/tasks";
import type { TaskStatus } from "../../../contract/tasks";
import { yuan } from "../../../rules/money";
import { taskDisplayNo } from "../../../rules/task-number";
import { api, type QueryOf } from "../../client/api";
import { html } from "../../common/markup";
import { choiceFilter, filterForm, textFilter } from "../frame/forms";
import { consolePage } from "../frame/page";
import { amount, card, firstPage, pageLink, pager, rowButton, table, twoLines } from "../frame/parts";
import { statusLabel } from "../frame/texts";

/**
 * Derived from the endpoint's own query, so a change there shows up in the form below as a type
 * error.
 */
type Filters = QueryOf<"GET /admin/tasks">;

/** What was found here can be chosen in the form that takes a task down. */
export let lastListed: AdminTask[] = [];

export function forgetListed() {
  lastListed = [];
}

export const tasksPage = consolePage({
  mode: "tasks",
  loading: "正在读取任务管理的真实数据…",
  first: firstPage,
  // The rows are replaced only once the reply is in. A failed read throws before the assignment
  // and leaves the earlier rows standing. What is kept is one page of results, not all that was
  // paged through.
  async ask(query: Filters) {
    const page = await api("GET /admin/tasks", { query });
    lastListed = page.items;
    return page;
  },
  controls: filters,
  draw: ({ items, total }, state) => [
    pageLink("appeals", "上架审核在“报名与申诉”处理"),
    card(
      { title: "全部任务", note: "覆盖草稿、审核、展示、暂停、驳回、下架及违规状态", tag: `${total} 项` },
      filters(state),
      table(["任务", "发布者", "状态", "报名", "资金快照", "操作"], items.map(cellsOf), "暂无匹配任务"),
      pager("tasks", state, total),
    ),
  ],
});

/**
 * Their order is the order of the choices in the filter. The type rejects a word that is no status
 * but does not notice one that is absent, so a new status must be added by hand.
 */
const statuses: TaskStatus[] = [
  "draft",
  "platform_review",
  "active",
  "paused",
  "rejected",
  "ended",
  "violated",
];

function filters({ q, status }: Filters) {
  return filterForm(
    "data-phase6-admin-tasks-filter",
    textFilter("q", "任务编号、标题、悬赏名或用户号", q),
    choiceFilter(
      "status",
      "全部状态",
      statuses.map((code) => [code, statusLabel(code)]),
      status,
    ),
  );
}

/**
 * The six cells follow the order of the column titles given to the table. The number shown is made
 * from the id for reading, while the button carries the id itself, which the detail request needs.
 */
function cellsOf(task: AdminTask) {
  return [
    twoLines(html`<b>${task.title || "未命名任务"}</b>`, `${task.bountyName} · ${taskDisplayNo(task.id)}`),
    twoLines(task.publisher.displayName || "-", `ID ${task.publisher.publicId}`),
    statusLabel(task.status),
    twoLines(task.applicationCount, `待审 ${task.pendingApplicationCount}`),
    twoLines(
      html`赏金 ${amount(yuan(task.rewardBudgetCents))}`,
      html`服务费 ${amount(yuan(task.serviceFeeCents))}`,
    ),
    rowButton("查看详情", "data-phase6-admin-task-detail", task.id),
  ];
}
