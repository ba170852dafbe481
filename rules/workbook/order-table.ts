import type { ServerApplication } from "../../contract/applications";
import { submissionText } from "../submissions";
import { taskDisplayNo } from "../task-number";

/** The table of a task's approved orders, whatever file it goes into. */
export const TABLE_NAME = "审核通过数据";
export const PRIVACY_LINE = "导出数据仅用于任务审核核对，请勿泄露会员信息。";

export type ExportedTask = { id: string; bountyName: string; title: string };

export type ExportedOrder = Pick<
  ServerApplication,
  "orderNo" | "memberPublicId" | "memberName" | "payload" | "submittedAt" | "reviewedAt" | "autoApproved"
>;

export function headers(proofColumns: number): string[] {
  return [
    ...["订单编号", "用户ID", "用户昵称", "任务编号", "悬赏名称", "任务标题"],
    ...["提交说明", "提交时间", "审核时间", "审核方式"],
    ...Array.from({ length: proofColumns }, (_, position) => `验证图${position + 1}（点击打开）`),
  ];
}

/** The cells before those of the pictures */
export function orderTexts(
  task: ExportedTask,
  order: ExportedOrder,
  timeText: (iso: string | null) => string,
): string[] {
  return [
    order.orderNo,
    order.memberPublicId ?? "",
    order.memberName ?? "",
    taskDisplayNo(task.id),
    task.bountyName,
    task.title,
    submissionText(order),
    timeText(order.submittedAt),
    timeText(order.reviewedAt),
    order.autoApproved ? "自动审核" : "人工审核",
  ];
}

export const proofText = (position: number) => `点击打开验证图${position + 1}`;

/** A longer text makes spreadsheet programs call the file damaged. */
const LONGEST_CELL = 32_767;

const entities: Record<string, string> = { "&": "amp", "<": "lt", ">": "gt", '"': "quot", "'": "apos" };

/** Whatever a member has typed, as XML: without the characters that XML cannot hold at all. */
export function xmlText(text: string): string {
  return text
    .slice(0, LONGEST_CELL)
    .replace(/[^\t\n\r\x20-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu, "")
    .replace(/[&<>"']/g, (character) => `&${entities[character]};`);
}
