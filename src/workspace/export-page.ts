/*
 * Draws the page that exports a task's approved orders and runs the export. Each opened page has
 * its own state object: the time range, the consent, a count of matching rows and the latest
 * exports. The first count also delivers the range, so the form appears only after it; later edits
 * replace the range and have the rows counted again. Exporting creates the file, lists it in the
 * history and then downloads it, in this order, so that a failed download can be repeated from the
 * list.
 */
import { EXPORT_HOURS } from "../../contract/choices";
import type { ApplicationExport } from "../../contract/exports";
import type { OwnTask } from "../../contract/tasks";
import { addHours, addMinutes } from "../../rules/deadlines";
import { taskDisplayNo } from "../../rules/task-number";
import { api } from "../client/api";
import { type Remote, refresh, remote } from "../client/remote";
import { isInsideWechat } from "../client/web-view";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { fieldTimeText, stampText, timeOfField } from "../common/time-text";
import { keepToolData } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { viewStates } from "../publisher/view-states";
import { dotted } from "../shell/dotted";
import { readTogether, whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { createExport, downloadExport } from "./exports";
import { inputOf } from "./tool-page";

interface ExportPage {
  task: OwnTask;
  /** As its two fields hold it; nothing until the server has told when the first order was approved */
  range?: { start: string; end: string };
  /** Until then it ends now, whenever that is: orders are approved while the page is open. */
  isEndChosen: boolean;
  isAgreed: boolean;
  /**
   * True from the press until the download has ended or failed; it keeps the submit button
   * disabled.
   */
  isWorking: boolean;
  rowCount: Remote<number>;
  history: Remote<ApplicationExport[]>;
}

const pages = viewStates<ExportPage>();

const HISTORY_LENGTH = 8;

export function openExport(task: OwnTask) {
  const query = { taskId: task.id, limit: HISTORY_LENGTH };
  // The two closures refer to the page itself, which works because they run only when something is
  // read, after the object is complete.
  const page: ExportPage = {
    task,
    isEndChosen: false,
    isAgreed: false,
    isWorking: false,
    rowCount: remote(() => countRows(page), 0),
    history: remote(async () => (await api("GET /publisher/application-exports", { query })).items, [], {
      follow: (exports) => keepToolData(task.id, { exports }),
    }),
  };
  publisherPage.open(
    pages.with(page, {
      kind: "export",
      id: task.id,
      title: "导出数据",
      // Without a range there are no fields to draw, so the state of the first count stands in for
      // the whole page.
      draw: () => (page.range ? drawPage(page, page.range) : whenRead(page.rowCount, () => html``)),
      read: () => readTogether(page.rowCount, page.history),
    }),
  );
}

/**
 * A minute ahead of the server's clock, so that an order approved just now lies inside: 10:15:40
 * gives 10:16:40, which is still later when cut to 10:16.
 */
const endNow = () => fieldTimeText(addMinutes(new Date(serverNow()), 1));

/**
 * Changes the range in place. It does nothing before the first count or once the user has touched
 * the end field.
 */
function moveEnd({ range, isEndChosen }: ExportPage) {
  if (range && !isEndChosen) range.end = endNow();
}

async function countRows(page: ExportPage): Promise<number> {
  // Must come before the times are taken, or the count would stop at the end set by an earlier
  // read.
  moveEnd(page);
  const query = timesOf(page);
  // A reversed range holds no orders, so the server is not asked; drawPage shows the reason beside
  // the fields.
  if (endsTooEarly(query)) return 0;
  const { rowCount, firstApprovedAt } = await api("GET /publisher/tasks/:id/application-exports/preview", {
    id: page.task.id,
    query,
  });
  // With nothing approved yet, the range starts 30 days back, 720 hours.
  const first = firstApprovedAt ? new Date(firstApprovedAt) : addHours(new Date(serverNow()), -30 * 24);
  // Only the first reply sets the range; later ones deliver just the count and leave the fields
  // alone. The start lies a minute before the first approval, so 09:30:45 becomes 09:29:45 and
  // that order stays included even without the seconds.
  page.range ??= { start: fieldTimeText(addMinutes(first, -1)), end: endNow() };
  return rowCount;
}

const timesOf = ({ range }: ExportPage) => ({
  startAt: timeOfField(range?.start ?? ""),
  endAt: timeOfField(range?.end ?? ""),
});

/**
 * Equal times pass, and so does a range with a missing end. The times are compared as they come
 * from the fields, so both must have the same format.
 */
const endsTooEarly = ({ startAt, endAt }: ReturnType<typeof timesOf>) =>
  startAt !== undefined && endAt !== undefined && startAt > endAt;

/**
 * The hours come from the constant that createExport also turns into the requested lifetime, so
 * the promise and the expiry change together.
 */
const pictureNote = `文件由服务器生成，点击 .xlsx 中蓝色的“打开验证图”即可查看对应原图；文件和验证图链接 ${EXPORT_HOURS} 小时内有效。`;

function drawPage(page: ExportPage, range: { start: string; end: string }): Markup {
  const { task, isAgreed, isWorking, rowCount, history } = page;
  const count = rowCount.isRead ? rowCount.value : "…";
  // The count begins at 0, so the button stays disabled until the first reply, even if the tick
  // comes sooner.
  const isReady = isAgreed && rowCount.value > 0 && !isWorking;
  return html`<section class="card"><div class="summary middle">
  <div><small>仅导出</small><h2 class="workspace-scope">当前任务已审核通过的订单</h2><small>${dotted(task.bountyName || task.title, `任务编号 ${taskDisplayNo(task.id)}`)}</small></div>
  <b class="money" id="publisherApprovedExportCount" role="status"><em>${count}</em> 条</b>
</div></section>
<section class="card">
  <label class="field">开始时间<input type="datetime-local" id="publisherApprovedExportStart" value="${range.start}"></label>
  <label class="field">结束时间<input type="datetime-local" id="publisherApprovedExportEnd" value="${range.end}"></label>
  ${endsTooEarly(timesOf(page)) && html`<p class="field bad" role="alert"><small>开始时间不能晚于结束时间</small></p>`}
  ${rowCount.problem && whenRead(rowCount, () => html``)}
</section>
<section class="card stack">
  <h3>导出说明</h3>
  <ol class="fine"><li>1. 文件只包含所选时间内<b>已审核通过</b>的任务订单，进行中、待审核及未通过数据不会导出。</li><li>2. ${pictureNote}</li><li>3. 导出数据仅用于任务核对，请妥善保管，不得公开或用于任务之外的用途。</li></ol>
  <p class="workspace-consent">${[
    html`<label><input type="checkbox" class="check" id="publisherApprovedExportAgree">我已阅读并同意</label>`,
    html`<button type="button" class="link" data-approved-export-privacy>《会员隐私与验证资料保护须知》</button>`,
  ]}</p>
  <button type="button" class="btn primary wide" id="publisherApprovedExportSubmit"
  data-tool-submit="export-approved" ${!isReady && html`disabled`}>${isWorking ? "正在生成表格和原图…" : `开始导出（${count} 条）`}</button>
</section>
<section class="card rows">
  <header class="head"><h3>导出记录</h3><small>最近 ${history.value.length} 条</small></header>
  ${whenRead(history, () => (history.value.length > 0 ? html`${history.value.map(historyRow)}` : html`<p class="empty"><b>暂无导出记录</b>完成一次导出后会保留文件记录</p>`))}
</section>`;
}

/**
 * The download is bound to data-export-history-id. The value of data-tool-submit differs from the
 * main button's, so a press here does not start a new export.
 */
function historyRow({ id, fileName, createdAt, rowCount, downloadable }: ApplicationExport): Markup {
  return html`<div class="row workspace-file"><i class="glyph ok" aria-hidden="true">表</i><span><b>${fileName}</b><small>${dotted(stampText(createdAt), `${rowCount} 条`)}</small></span>
<button type="button" class="btn small" data-tool-submit="export-approved-history" data-export-history-id="${id}" ${!downloadable && html`disabled`}>${downloadable ? "重新下载" : "已过期"}</button></div>`;
}

/**
 * Serves both time fields and the consent box, whose ids share a beginning. It reads all three
 * from the page each time; the id of the changed one matters only for the end.
 */
export function followExportFields({ id }: HTMLElement) {
  const page = pages.shown();
  if (!page) return;
  const [start, end] = [
    inputOf("publisherApprovedExportStart").value,
    inputOf("publisherApprovedExportEnd").value,
  ];
  page.isAgreed = inputOf("publisherApprovedExportAgree").checked;
  // Stays true once set: from then on moveEnd leaves the end as the user chose it.
  page.isEndChosen ||= id === "publisherApprovedExportEnd";
  // Without a range the first comparison is already true, so the second never reads from
  // undefined.
  if (start !== page.range?.start || end !== page.range.end) {
    page.range = { start, end };
    // The old count belongs to the old range and must not unlock the button for the new one.
    page.rowCount.forget();
  }
  // Also for the tick: where there was nothing to export yet, there may be by now.
  void refresh(page.rowCount);
  redraw();
}

export async function exportRange() {
  const page = pages.shown();
  if (!page) return;
  // Moves an untouched end up to the moment of the press, so orders approved since the last count
  // are exported too.
  moveEnd(page);
  const { startAt, endAt } = timesOf(page);
  if (!startAt || !endAt) return notify("请选择完整的起止时间");
  page.isWorking = true;
  redraw();
  try {
    const { export: made } = await createExport({ taskId: page.task.id, startAt, endAt });
    // The new export goes first and an entry with the same id is dropped, so a repeated answer is
    // not listed twice. With eight listed, a ninth pushes out the last. This stands before the
    // download because the failure message sends the user to this list.
    page.history.set(
      [made, ...page.history.value.filter(({ id }) => id !== made.id)].slice(0, HISTORY_LENGTH),
    );
    void refresh(page.rowCount);
    // Only a failed download gets this text; a failed creation keeps its own error. Both leave
    // through the finally block, which frees the button again.
    const { proofCount } = await downloadExport(made).catch(() => {
      throw new Error("文件已生成，但下载失败，请在导出记录中重新下载");
    });
    tellExported(made, proofCount);
  } finally {
    page.isWorking = false;
    redraw();
  }
}

/** WeChat's browser drops the file on a phone, and nothing tells the page. */
const mayDropFile = () => !__DEMONSTRATION__ && isInsideWechat();

function tellExported({ rowCount }: ApplicationExport, proofCount: number) {
  // Where the file may be lost, success is not claimed: the user is told where to fetch it again,
  // and the toast stays eight seconds to be readable.
  if (mayDropFile()) {
    const way = "请用浏览器登录榕帆集，在该任务“导出数据”的导出记录中重新下载";
    return showToast(`微信可能不保存文件：${way}，生成后${EXPORT_HOURS}小时内有效`, { ms: 8000 });
  }
  notify(
    `已导出 ${rowCount} 条数据，${__DEMONSTRATION__ ? `内置 ${proofCount} 张原图` : "验证图链接由服务器生成"}`,
  );
}

/**
 * Searches only the history of the shown page, so an id from elsewhere ends in the message. An
 * ordinary browser download adds no message of its own; only the demonstration and WeChat need
 * one.
 */
export async function downloadAgain(exportId: string | undefined) {
  const made = pages.shown()?.history.value.find(({ id }) => id === exportId);
  if (!made) return notify("导出记录不存在");
  const { proofCount } = await downloadExport(made);
  if (__DEMONSTRATION__ || mayDropFile()) tellExported(made, proofCount);
}
