import type { AdminWithdrawal } from "../../../contract/admin/queues";
import { api, type Sent } from "../../client/api";
import { type KeyedWrite, keyedWrite } from "../../client/keyed-writes";
import { type Remote, refresh, remote } from "../../client/remote";
import { html, type Markup, type MarkupValue } from "../../common/markup";
import { notify } from "../../shell/toast";
import { cardHead } from "../frame/parts";
import { about, forgetAnswers } from "../frame/questions";
import { warning } from "../frame/records";

interface Queue<Item> {
  items: Item[];
  /** How many wait for a decision: only so many are listed. */
  waiting?: number;
  /** How many of those, where `items` holds decided ones too */
  listed?: number;
}

export interface ShownWithdrawal extends AdminWithdrawal {
  /** It was still waiting when this page showed it, and no press here was told as its decision. */
  isOvertaken?: boolean;
}

/** What waits for the platform. Each queue is read by itself, so that a decision costs one read. */
function emptyQueues() {
  const queue = <Item>(ask: () => Promise<Queue<Item>>) => remote(ask, { items: [] });
  return {
    listings: queue(() => api("GET /admin/tasks/review-queue")),
    takedowns: queue(() => api("GET /admin/task-violations")),
    appeals: queue(() => api("GET /admin/appeals")),
    reports: queue(() => api("GET /admin/reports")),
    withdrawals: queue(readWithdrawals),
    dispositions: queue(() => api("GET /admin/violations", { query: { limit: 200 } })),
  };
}

export let queues = emptyQueues();

export function forgetQueues() {
  queues = emptyQueues();
}

/**
 * Read again, each card keeps its place, decided or not: the next one's button may be under the finger. New ones follow
 * those that wait.
 */
async function readWithdrawals(): Promise<Queue<ShownWithdrawal>> {
  const { items: read, waiting } = await api("GET /admin/withdrawals");
  const shown = queues.withdrawals.value.items;
  const wereWaiting = new Set(
    shown.flatMap(({ id, status, isOvertaken }) => (isOvertaken || status === "pending" ? id : [])),
  );
  const items = read.map((item) => ({
    ...item,
    isOvertaken: item.status !== "pending" && wereWaiting.has(item.id),
  }));
  const lastWaiting = shown.map(({ status }) => status).lastIndexOf("pending");
  const places = new Map(shown.map(({ id }, place) => [id, place]));
  const placeOf = ({ id }: AdminWithdrawal) => places.get(id) ?? lastWaiting + 0.5;
  const listed = items.filter(({ status }) => status === "pending").length;
  return { items: items.sort((a, b) => placeOf(a) - placeOf(b)), waiting, listed };
}

/** Only for who has them open: a colleague may have paid meanwhile, or suspended the payee's account as stolen. */
export async function refreshWithdrawals() {
  if (queues.withdrawals.isRead) await refresh(queues.withdrawals);
}

export const readQueues = () => Promise.all(Object.values(queues).map((queue) => queue.read()));

/**
 * Sends what the control decides. Its queue is read again in place, also after a failure: somebody else may have been first. The
 * queue is named, not given, because opening the page anew replaces all queues.
 */
export async function decide<Reply>(
  control: HTMLElement,
  queue: keyof typeof queues,
  wish: unknown[],
  send: (idempotencyKey: string, version: number) => Sent<Reply>,
  told: (reply: Reply) => string,
  { prefix = `admin-${queue}`, draft, version = 0 }: Partial<KeyedWrite> = {},
) {
  const readQueue = () => refresh(queues[queue]);
  const write = { prefix, scope: wish, name: "审核", draft, version, tidyUp: readQueue };
  try {
    notify(told(await keyedWrite(write, send)));
    forgetAnswers(control);
  } catch (error) {
    void readQueue();
    throw error;
  }
  // Awaited, so that the button stays busy until the decided card has gone.
  await readQueue();
}

export function queueCards<Item>(
  queue: Remote<Queue<Item>>,
  drawOne: (item: Item) => Markup,
  emptyText: string,
): MarkupValue {
  const stale = queue.problem && warning(`列表未能更新：${queue.problem}。请点“刷新数据”后再继续。`);
  const { items, waiting = 0, listed = items.length } = queue.value;
  return [
    stale,
    waiting > listed && warning(`共有${waiting}项待处理，这里先列出${listed}项。`),
    items.length > 0 ? items.map(drawOne) : html`<p class="kvl-admin-card empty">${emptyText}</p>`,
  ];
}

/** What its question names besides what it is about */
type Choice = [decision: string, text: string, named?: string | undefined];

/** The refusal first, the approval second: `decisions(html`data-admin-report="${id}"`, ["rejected", "驳回"], …)` */
export function decisions(record: Markup, no: Choice, yes: Choice, attribute = "data-decision") {
  const button = ([decision, text, named]: Choice, look: string) =>
    html`<button type="button" class="btn ${look}" ${record} ${attribute}="${decision}" ${named && about(named)}>${text}</button>`;
  return html`<div class="kvl-admin-decisions">${button(no, "")}${button(yes, "soft")}</div>`;
}

/**
 * `record` is an attribute that names the record: by it, the card's element is kept when others come and go around
 * it. `concern` is what its questions name.
 */
export function queueCard(record: Markup, concern: string[], title: MarkupValue, ...content: MarkupValue[]) {
  return html`<section class="kvl-admin-card kvl-admin-case" ${record} ${about(...concern)}>${cardHead({ title })}${content}</section>`;
}
