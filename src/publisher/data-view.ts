/*
 * Draws the publisher's data page as a stack of cards: sums, a line for each task, the last
 * operations and the blacklist. Sums, tasks and operations come out of one paged reading,
 * `figures`, and the blacklist out of `barredMembers`. The sums and operations are taken from the
 * first page alone, while the tasks come from `items` and are followed by the control for reading
 * more.
 */
import { CORRECTIONS_IN_WORDS } from "../../rules/applications";
import { yuan } from "../../rules/money";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { barredMembers } from "./barred-members";
import { createButton, figures, modeTabs } from "./figures";
import { operationText } from "./operation-texts";
import { emptyState, figure, taskPill } from "./parts";

export const dataView: View = {
  kind: "data",
  title: "发布数据",
  headButton: createButton,
  top: () => modeTabs("data"),
  // The blacklist waits in a `whenRead` of its own, inside that of the figures, so the first three
  // cards can be drawn without it.
  draw: () =>
    whenRead(figures, () => html`${totals()}${tasks()}${operations()}${whenRead(barredMembers, barred)}`),
  read: () => readTogether(figures, barredMembers),
  left: figures.rewind,
};

/**
 * Gives undefined as long as no first page is there, so no card with made-up zeros appears.
 */
function totals() {
  const sums = figures.first?.totals;
  return (
    sums &&
    html`<section class="card stats publisher-overview">${[
      figure("实际报名", sums.signUpCount, "取消与超时也保留记录"),
      figure("提交次数", sums.submissionCount, `包含${CORRECTIONS_IN_WORDS}复审提交`),
      figure("审核通过", sums.approvedCount, `其中自动通过 ${sums.autoApprovedCount}`),
      figure("已结算金额", yuan(sums.settledCents), "赏金与已用服务费"),
    ]}</section>`
  );
}

/**
 * The heading stays when there are no rows; `empty` then takes their place inside the same card.
 */
function section(title: string, note: string, rows: Markup[], empty: Markup): Markup {
  return html`<section class="card rows"><header class="head"><h2>${title}</h2><small>${note}</small></header>${rows.length > 0 ? rows : empty}</section>`;
}

function tasks(): Markup {
  const rows = figures.items.map(
    (task) =>
      html`<div class="row">${[
        html`<span>${[
          html`<b>${task.title || "未命名草稿"}</b>`,
          html`<small>${dotted(`浏览 ${task.viewCount}`, `报名 ${task.signUpCount}`, `提交 ${task.submissionCount}`, `通过 ${task.approvedCount}`)}</small>`,
        ]}</span>`,
        taskPill(task),
      ]}</div>`,
  );
  const empty = emptyState("chart", "暂无真实数据", "任务产生实际访问和提交后才会统计。");
  return html`${section("任务数据", "不生成虚构浏览量", rows, empty)}${moreOf(figures)}`;
}

function operations(): Markup {
  // `detail` arrives as one string with its parts joined by " · ". It is split so that `dotted`
  // can set the parts itself: "A · B" becomes the two arguments "A" and "B".
  const rows = (figures.first?.operations ?? []).map(
    ({ operation, detail, createdAt }) =>
      html`<div class="row"><span><b>${operationText(operation)}</b><small>${dotted(...detail.split(" · "))}</small></span><small class="end">${shortTimeText(createdAt)}</small></div>`,
  );
  const empty = emptyState("receipt", "暂无操作记录", "发布、审核、暂停、加量和退款等动作会保留记录。");
  return section("操作记录", `最近 ${rows.length} 条`, rows, empty);
}

/**
 * The button carries both identities of the member: the public number as `data-member-id` and the
 * account as `data-user-id`. They are not interchangeable, since `readmit` is called with the
 * account elsewhere.
 */
function barred(): Markup {
  const rows = barredMembers.value.map(
    ({ id, displayName, publicId, reason }) =>
      html`<div class="row">${[
        html`<span><b>${displayName}</b><small>${dotted(publicId, reason || "审核端加入")}</small></span>`,
        html`<button type="button" class="btn small" data-risk-action="unblock" data-member-id="${publicId}" data-user-id="${id}">移出</button>`,
      ]}</div>`,
  );
  const empty = emptyState("shield", "暂无黑名单", "可在审核详情中阻止异常会员继续报名。");
  return section("接单黑名单", `${rows.length} 人`, rows, empty);
}
