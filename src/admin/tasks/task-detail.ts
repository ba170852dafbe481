/*
 * Opens a detail drawer for one task when a control carrying the task's id is clicked in the
 * console. A single reply feeds the whole drawer: its title comes from the task, and up to five
 * sections each pick the parts they show. The section functions make no requests of their own, so
 * whatever they need has to come with that reply.
 */
import { yuan } from "../../../rules/money";
import { api, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { onConsole } from "../frame/console";
import { openDetailDrawer } from "../frame/drawer";
import { card, facts, listOr, row, stat, stats } from "../frame/parts";
import { activitySummary, statusLabel, timeText, whoText } from "../frame/texts";
import { taskTerms } from "../queues/task-terms";

type Detail = ReplyOf<"GET /admin/tasks/:id">;

export function startTaskDetail() {
  // The attribute is the one the task table puts on its row buttons; renamed in one place only,
  // clicks there would no longer reach this listener.
  onConsole("click", "[data-phase6-admin-task-detail]", ({ dataset }) =>
    openDetailDrawer({
      title: "任务详情",
      loading: "正在读取资金与履约快照…",
      ask: () => api("GET /admin/tasks/:id", { id: dataset.phase6AdminTaskDetail ?? "" }),
      titleOf: ({ task }) => task.title,
      draw: (detail) => [about(detail), terms(detail), figures(detail), signUps(detail), operations(detail)],
    }),
  );
}

function about({ task, publisher }: Detail) {
  return card(
    { title: "任务与发布者" },
    facts({
      任务ID: task.id,
      状态: statusLabel(task.status),
      发布者: `${publisher.displayName} · ID ${publisher.publicId}`,
      创建: timeText(task.createdAt),
    }),
  );
}

/**
 * A reply without terms puts a falsy value among the sections instead of a card with a title and
 * nothing in it.
 */
const terms = ({ terms }: Detail) => terms && card({ title: "任务要求" }, taskTerms(terms));

/**
 * The fee rate is divided by 100 to turn basis points into per cent, so 250 reads 2.5%. A missing
 * rate reads 0%.
 */
function figures({ task, funding, applicationStats }: Detail) {
  // Adds up every count in the statistics, so pending sign-ups are part of the total: 3 pending
  // and 5 approved give 8.
  const signUps = Object.values(applicationStats).reduce((sum, count) => sum + count, 0);
  return stats(
    stat("奖励预算", yuan(funding.rewardBudgetCents), `剩余 ${yuan(funding.remainingRewardCents)}`),
    stat("服务费", yuan(funding.serviceFeeCents), `费率 ${(funding.publisherServiceFeeBps ?? 0) / 100}%`),
    stat("总报名", signUps, `待审 ${applicationStats.pending ?? 0}`),
    stat("完成名额", task.completedCount, `可用 ${task.availableSlots}`),
  );
}

/**
 * Only a payout of null reads as dashes. A payout of 0 is an amount like others and goes through
 * yuan.
 */
function signUps({ recentApplications }: Detail) {
  return card(
    { title: "近期报名" },
    listOr(
      recentApplications,
      ({ member, status, registeredAt, payoutCents }) =>
        row(
          whoText(member),
          `${statusLabel(status)} · ${timeText(registeredAt)}`,
          payoutCents === null ? "--" : yuan(payoutCents),
        ),
      "暂无报名记录",
    ),
  );
}

/**
 * An entry without an actor is put down to the system.
 */
function operations({ operations }: Detail) {
  return card(
    { title: "运营记录" },
    listOr(
      operations,
      ({ operation, detail, actor, createdAt }) =>
        row(
          operation,
          html`${activitySummary({ type: "task_operation", detail })}<br>${actor ? whoText(actor) : "系统 · ------"} · ${timeText(createdAt)}`,
        ),
      "暂无运营记录",
    ),
  );
}
