/*
 * Draws a read-only timeline of audit entries with filters for period, source, actor and entity,
 * and opens a drawer with the details of one entry. The list request already brings the details,
 * so the drawer needs no request of its own. A row carries only its position in the current page,
 * and the click handler uses that to find the entry in the page's value. `startAudit` has to run
 * before rows respond.
 */
import { api, type QueryOf, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { onConsole } from "../frame/console";
import { openDrawer } from "../frame/drawer";
import { actorText, periodOf } from "../frame/exact-texts";
import { choiceFilter, textFilter } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, firstPage, listOr, recordPager } from "../frame/parts";
import { json, periodForm, recordRow } from "../frame/records";
import { activitySummary, timeText } from "../frame/texts";

type Filters = QueryOf<"GET /admin/audit-timeline">;
type Entry = ReplyOf<"GET /admin/audit-timeline">["items"][number];

/**
 * Serves as both the choices of the source filter and the captions in the rows. A source without
 * an entry here is still listed, under its raw name, but cannot be chosen in the filter.
 */
const sources: Record<string, string> = {
  admin_action: "管理员复核",
  configuration: "配置",
  user_violation: "违规",
  task_operation: "任务运营",
  inventory_adjustment: "库存",
  membership_adjustment: "会员调整",
};

export const auditPage = consolePage({
  mode: "audit",
  loading: "正在读取统一操作审计的真实数据…",
  first: firstPage,
  // `periodOf` is spread last so that its period fields replace those of the same name in the
  // filter state, while the other filters pass through as they are.
  ask: (state: Filters) => api("GET /admin/audit-timeline", { query: { ...state, ...periodOf(state) } }),
  controls: filters,
  draw: ({ items, total }, state) =>
    card(
      {
        title: "统一操作审计时间线",
        note: "合并管理员复核、配置、违规、任务运营、库存和会员调整；只读且不可覆盖",
        tag: `${total} 条`,
      },
      filters(state),
      listOr(items, (entry) => entryRow(entry, items.indexOf(entry)), "暂无匹配审计记录"),
      recordPager("audit", state, total),
    ),
});

function filters(state: Filters) {
  return periodForm(
    "data-phase6-audit-filter",
    "查询时间线",
    state,
    choiceFilter("source", "全部来源", sources, state.source),
    textFilter("actorId", "操作者UUID", state.actorId),
    textFilter("entityType", "对象类型", state.entityType),
    textFilter("entityId", "对象ID", state.entityId),
  );
}

const subjectOf = ({ source, entityType, entityId }: Entry) =>
  `${sources[source] ?? source} · ${entityType} ${entityId}`;

/**
 * `position` is an index into the items of the page being shown, not an id. It is valid only
 * together with the value it was drawn from.
 */
function entryRow(entry: Entry, position: number) {
  return recordRow(
    html`data-phase6-audit-detail="${position}"`,
    entry.action,
    html`${subjectOf(entry)}<br>${activitySummary(entry)} · ${timeText(entry.createdAt)}`,
    actorText(entry.actor),
  );
}

export function startAudit() {
  onConsole("click", "[data-phase6-audit-detail]", ({ dataset }) => {
    // An absent or unusable position becomes NaN or an index out of range, finds no entry and
    // opens nothing.
    const entry = auditPage.value?.items[Number(dataset.phase6AuditDetail)];
    // The drawer holds on to the entry itself, so paging or filtering the list behind it does not
    // change what it shows.
    if (entry) openDrawer({ title: () => "统一审计详情", draw: () => entryDetail(entry) });
  });
}

function entryDetail(entry: Entry) {
  return [
    card(
      { title: entry.action },
      html`<p>${subjectOf(entry)}<br>${actorText(entry.actor)} · ${timeText(entry.createdAt)}</p>`,
    ),
    card({ title: "安全格式化摘要" }, html`<p>${activitySummary(entry)}</p>`),
    card({ title: "结构化详情" }, json(entry.detail)),
  ];
}
