import type { OrderDispute } from "../../contract/disputes";
import { MOST_STATEMENTS, NO_STATEMENT_LEFT } from "../../rules/disputes";
import { api, type Sent } from "../client/api";
import { draftPictures } from "../client/form-drafts";
import { type KeyedWrite, keyedWrite } from "../client/keyed-writes";
import { type Remote, refresh, remote } from "../client/remote";
import { readNews } from "../client/synchronise";
import { closest } from "../common/dom";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { dataUrlOf } from "../shell/pictures";
import { notify } from "../shell/toast";
import { ownApplications } from "../tasks/applications";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { syncPublicTasks } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { rewardText } from "./stages";

/** A case while it is open, with the screenshot for the next statement. */
export interface OpenedDispute {
  id: string;
  source: Remote<OrderDispute | null>;
  screenshot?: PictureForm<string>;
  /** Chosen last, whether it was taken or not */
  file?: File | undefined;
}

/** A statement is for one turn: once that is used, it has been sent. */
export const statementDraft = ({ id, myTurnsUsed }: OrderDispute) => `statement ${id} ${myTurnsUsed}`;

/** As they were read last: on a dead line, a case that is opened again shows as it was then. */
const readCases = new Map<string, OrderDispute>();

export const forgetCases = () => readCases.clear();

export function openedDispute(id: string): OpenedDispute {
  const source = remote(async () => (await api("GET /order-disputes/:id", { id })).dispute, null, {
    follow(dispute, before) {
      if (dispute) readCases.set(id, dispute);
      if (!dispute || dispute.myTurnsUsed === before?.myTurnsUsed) return;
      opened.screenshot?.drop();
      opened.screenshot = newScreenshot(statementDraft(dispute));
    },
  });
  const opened: OpenedDispute = { id, source };
  const known = readCases.get(id);
  if (known) source.set(known);
  return opened;
}

function newScreenshot(draft: string) {
  return pictureForm({
    most: 1,
    pack: dataUrlOf,
    ids: { picker: "defenseScreenshot" },
    pickerAttribute: "data-kvl-defense-image",
    name: "截图证据",
    addText: "上传截图证据",
    draft: draftPictures(draft),
    refusalOf: ({ type }) => (type && !type.startsWith("image/") ? "截图证据必须是图片" : undefined),
  });
}

export async function fileStatement(opened: OpenedDispute, field: HTMLTextAreaElement) {
  const { id, source, screenshot } = opened;
  if (!source.value || !screenshot) return;
  const statement = field.value.trim();
  if (!statement) return notify("请先填写本次辩诉的文字说明");
  const evidence = await screenshot.packed();
  if (evidence.length === 0) return notify("请同时上传一张截图证据");
  if (source.value.myTurnsUsed >= MOST_STATEMENTS) return notify(NO_STATEMENT_LEFT);
  /** If the case was read again before the answer came, the sent words stand in the form of the next turn. */
  function emptyField() {
    const isOfCase = closest(field, "[data-draft]")?.dataset.draft?.startsWith(`statement ${id} `);
    if (!isOfCase || field.value.trim() !== statement) return;
    field.value = "";
    // Drafts follow this event.
    field.dispatchEvent(new Event("input", { bubbles: true }));
  }

  const { automaticallyResolved } = await write(
    opened,
    {
      prefix: "order-dispute-argument",
      scope: [id, statement, evidence],
      name: "辩诉提交",
      draft: statementDraft(source.value),
      tidyUp: emptyField,
    },
    (idempotencyKey) =>
      api("POST /order-disputes/:id/arguments", { id, body: { statement, evidence, idempotencyKey } }),
  );
  emptyField();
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
  if (!confirm(question(rewardText(source.value)))) return;
  await write(opened, { prefix: "order-dispute-action", scope: [id, action] }, (idempotencyKey) =>
    api("POST /order-disputes/:id/actions", { id, body: { action, idempotencyKey } }),
  );
  notify(done);
  void refresh(ownApplications, ownTaskCounts, wallet, { read: syncPublicTasks }, { read: readNews });
}

async function write<Reply extends { dispute: OrderDispute }>(
  { source }: OpenedDispute,
  keyed: KeyedWrite,
  request: (idempotencyKey: string) => Sent<Reply>,
): Promise<Reply> {
  try {
    const reply = await keyedWrite(keyed, request);
    // A server may say only that it is done.
    if (reply.dispute) source.set(reply.dispute);
    else await refresh(source);
    return reply;
  } catch (error) {
    void refresh(source);
    throw error;
  }
}
