import { PICTURE_BYTES, SCREENSHOT_TOO_LARGE } from "../../contract/choices";
import type { OrderDispute } from "../../contract/disputes";
import { MOST_STATEMENTS, NO_STATEMENT_LEFT } from "../../rules/disputes";
import { api, type Sent } from "../backend/api";
import { type KeyedWrite, keyedWrite } from "../backend/keyed-writes";
import { type Remote, refresh, remote } from "../backend/remote";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { dataUrlOf } from "../shell/pictures";
import { redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { ownApplications } from "../tasks/applications";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { syncPublicTasks } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { keepStatementPart, keptStatement } from "./statement-drafts";

/** A case while it is open, with the words and the screenshot for the next statement. */
export interface OpenedDispute {
  id: string;
  source: Remote<OrderDispute | null>;
  words: string;
  screenshot: PictureForm<string>;
  /** Chosen last, whether it was taken or not */
  file?: File | undefined;
}

export function openedDispute(id: string): OpenedDispute {
  const source = remote(async () => (await api("GET /order-disputes/:id", { id })).dispute, null);
  return { id, source, words: "", screenshot: newScreenshot(source) };
}

export function keepWords(opened: OpenedDispute, words: string) {
  opened.words = words;
  if (opened.source.value) keepStatementPart(opened.source.value, { words });
}

/** Takes up what the device has kept. The case must have been read. */
export async function restoreStatement(opened: OpenedDispute) {
  if (!opened.source.value) return;
  const { words = "", pictures = [] } = await keptStatement(opened.source.value);
  opened.words ||= words;
  opened.screenshot.restore(pictures);
  redraw();
}

function newScreenshot(source: OpenedDispute["source"]) {
  return pictureForm({
    most: 1,
    pack: dataUrlOf,
    ids: { picker: "defenseScreenshot" },
    pickerAttribute: "data-kvl-defense-image",
    name: "截图证据",
    addText: "上传截图证据",
    keep: (pictures) => source.value && keepStatementPart(source.value, { pictures }),
    refusalOf({ type, size }) {
      if (!type.startsWith("image/")) return "截图证据必须是图片";
      return size > PICTURE_BYTES ? SCREENSHOT_TOO_LARGE : undefined;
    },
  });
}

export async function fileStatement(opened: OpenedDispute, field: HTMLTextAreaElement) {
  const { id, source, screenshot } = opened;
  const statement = field.value.trim();
  if (!statement) return notify("请先填写本次辩诉的文字说明");
  const evidence = await screenshot.packed();
  if (evidence.length === 0) return notify("请同时上传一张截图证据");
  if ((source.value?.myTurnsUsed ?? 0) >= MOST_STATEMENTS) return notify(NO_STATEMENT_LEFT);

  function empty() {
    // What the user has gone on to write meanwhile is not lost.
    if (field.value.trim() === statement) field.value = "";
    keepWords(opened, field.value);
    if (opened.screenshot !== screenshot) return;
    screenshot.drop();
    opened.screenshot = newScreenshot(source);
    if (source.value) keepStatementPart(source.value, { pictures: [] });
    redraw();
  }
  const { automaticallyResolved } = await write(
    opened,
    // Left in the form and sent again in other words, it would cost another turn.
    { prefix: "order-dispute-argument", scope: [id, statement, evidence], name: "辩诉提交", tidyUp: empty },
    (idempotencyKey) =>
      api("POST /order-disputes/:id/arguments", { id, body: { statement, evidence, idempotencyKey } }),
  );
  empty();
  notify(automaticallyResolved ? "答辩期限已到，案件已由系统自动判定" : "本次文字和截图已保存到订单辩诉记录");
}

const endings = {
  publisher: {
    action: "publisher_approve",
    question: (reward: string) =>
      `确认重新审核通过这笔订单吗？\n\n订单赏金 ${reward} 将立即支付给做单人，无法撤回。`,
    done: "这笔订单已重新审核通过",
  },
  member: {
    action: "member_abandon",
    question: (reward: string) =>
      `确认放弃并退回任务名额吗？\n\n你将不再获得订单赏金 ${reward}，申诉随即结束，无法撤回。`,
    done: "任务名额已放弃并退回",
  },
} as const;

/** Each side can end a case by giving in. */
export async function giveIn(opened: OpenedDispute) {
  const { id, source } = opened;
  if (!source.value) return;
  const { action, question, done } = endings[source.value.currentRole];
  if (!confirm(question(source.value.reward))) return;
  await write(opened, { prefix: "order-dispute-action", scope: [id, action] }, (idempotencyKey) =>
    api("POST /order-disputes/:id/actions", { id, body: { action, idempotencyKey } }),
  );
  notify(done);
  void refresh(ownApplications, ownTaskCounts, wallet, { read: syncPublicTasks });
}

async function write<Reply extends { dispute: OrderDispute }>(
  { source }: OpenedDispute,
  keyed: KeyedWrite,
  request: (idempotencyKey: string) => Sent<Reply>,
): Promise<Reply> {
  try {
    const reply = await keyedWrite(keyed, request);
    source.set(reply.dispute);
    return reply;
  } catch (error) {
    void refresh(source);
    throw error;
  }
}
