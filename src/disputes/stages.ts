import type { DisputeStatus, OrderDispute } from "../../contract/disputes";
import { DEFENSE_HOURS } from "../../rules/deadlines";
import { MOST_STATEMENTS } from "../../rules/disputes";
import { MICROS_PER_CENT, yuan } from "../../rules/money";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";

/** A case as its list tells it */
export type Listed = Omit<OrderDispute, "evidence" | "arguments">;

/** What becomes of a case when the accused side says nothing */
export const automaticResult = ({ accusedRole }: Listed) =>
  accusedRole === "publisher"
    ? "悬赏主超时未答辩：对方胜诉，系统自动审核通过这笔订单"
    : "做单人超时未答辩：悬赏主胜诉，系统退回该任务名额";

type Label = [text: string, tone: string];

/** Also those of other servers, for which this app may be opened */
const labels: Partial<Record<string, Label>> = {
  awaiting_defense: ["待答辩", "doing"],
  pending: ["待答辩", "doing"],
  defending: ["辩诉中", "doing"],
  processing: ["辩诉中", "doing"],
  appealed: ["辩诉中", "doing"],
  service_review: ["等待客服介入", "reviewing"],
  resolved: ["已结案", "ok"],
  auto_resolved: ["已自动判定", "ok"],
  closed: ["已结束", ""],
  rejected: ["未支持", ""],
  member_rejected: ["可申诉", ""],
} satisfies Record<DisputeStatus, Label> & Record<string, Label>;

const msLeft = ({ defenseDeadline }: Listed) => Math.max(0, Date.parse(defenseDeadline) - serverNow());

const endings: DisputeStatus[] = ["resolved", "auto_resolved", "closed"];

/** Another server may call the wait for its decision by another name, or by none when both sides have said all. */
function statusOf({ status, myTurnsUsed, otherTurnsUsed }: Listed): DisputeStatus {
  const isSaid = Math.min(myTurnsUsed, otherTurnsUsed) >= MOST_STATEMENTS && !endings.includes(status);
  return isSaid || String(status) === "customer_service" ? "service_review" : status;
}

const hasJustExpired = (dispute: Listed) => statusOf(dispute) === "awaiting_defense" && msLeft(dispute) === 0;

/** The server decides an unanswered case at its deadline, also before the app has read that. */
export const stageOf = (dispute: Listed): DisputeStatus =>
  hasJustExpired(dispute) ? "auto_resolved" : statusOf(dispute);

export const hasEnded = (dispute: Listed) => endings.includes(stageOf(dispute));

export function stagePill(dispute: Listed): Markup {
  const stage = stageOf(dispute);
  const [text, tone] = labels[stage] ?? [stage || "辩诉中", ""];
  return html`<i class="pill ${tone}">${text}</i>`;
}

export function disputeDeadlineText(dispute: Listed): string {
  if (hasJustExpired(dispute)) return `${DEFENSE_HOURS}小时已到，自动判定`;
  if (statusOf(dispute) === "service_review") return "等待客服处理";
  if (statusOf(dispute) === "auto_resolved") return "案件已自动判定";
  if (hasEnded(dispute)) return "案件已结束";
  const minutes = Math.floor(msLeft(dispute) / 60_000);
  if (Number.isNaN(minutes)) return `${DEFENSE_HOURS}小时内待答辩`;
  return `${Math.floor(minutes / 60)}小时${minutes % 60}分后到期`;
}

export const roleText = ({ currentRole }: Pick<Listed, "currentRole">) =>
  currentRole === "publisher" ? "悬赏主" : "做单人";

export const rewardText = ({ reward, rewardMicros }: Listed) =>
  reward || (rewardMicros ? yuan(Number(rewardMicros) / MICROS_PER_CENT) : "以订单为准");

export const directionTexts = { involved: "举报我的", sent: "我发起举报" };
