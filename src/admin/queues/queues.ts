import { api, type Sent } from "../../client/api";
import { type KeyedWrite, keyedWrite } from "../../client/keyed-writes";
import { type Remote, refresh, remote } from "../../client/remote";
import { html, type Markup, type MarkupValue } from "../../common/markup";
import { notify } from "../../shell/toast";
import { cardHead } from "../frame/parts";
import { warning } from "../frame/records";

/** What waits for the platform. Each queue is read by itself, so that a decision costs one read. */
function emptyQueues() {
  const queue = <Item>(ask: () => Promise<{ items: Item[] }>) => remote(async () => (await ask()).items, []);
  return {
    listings: queue(() => api("GET /admin/tasks/review-queue")),
    takedowns: queue(() => api("GET /admin/task-violations")),
    appeals: queue(() => api("GET /admin/appeals")),
    reports: queue(() => api("GET /admin/reports")),
    withdrawals: queue(() => api("GET /admin/withdrawals")),
    dispositions: queue(() => api("GET /admin/violations", { query: { limit: 30 } })),
  };
}

export let queues = emptyQueues();

export function forgetQueues() {
  queues = emptyQueues();
}

export const readQueues = () => Promise.all(Object.values(queues).map((queue) => queue.read()));

/**
 * Sends a decision. Its queue is read again in place, also after a failure: somebody else may have been first. The
 * queue is named, not given, because opening the page anew replaces all queues.
 */
export async function decide<Reply>(
  queue: keyof typeof queues,
  wish: unknown[],
  send: (idempotencyKey: string) => Sent<Reply>,
  told: (reply: Reply) => string,
  { prefix = `admin-${queue}`, draft }: Partial<KeyedWrite> = {},
) {
  const readQueue = () => refresh(queues[queue]);
  const write = { prefix, scope: wish, name: "审核", draft, tidyUp: readQueue };
  try {
    notify(told(await keyedWrite(write, send)));
  } catch (error) {
    void readQueue();
    throw error;
  }
  // Awaited, so that the button stays busy until the decided card has gone.
  await readQueue();
}

export function queueCards<Item>(
  queue: Remote<Item[]>,
  drawOne: (item: Item) => Markup,
  emptyText: string,
): MarkupValue {
  const stale = queue.problem && warning(`列表未能更新：${queue.problem}。请点“刷新数据”后再继续。`);
  return [
    stale,
    queue.value.length > 0
      ? queue.value.map(drawOne)
      : html`<p class="kvl-admin-card empty">${emptyText}</p>`,
  ];
}

/** The refusal first, the approval second: `decisions(html`data-admin-report="${id}"`, ["rejected", "驳回"], …)` */
export function decisions(
  record: Markup,
  no: [string, string],
  yes: [string, string],
  attribute = "data-decision",
) {
  const button = ([decision, text]: [string, string], look: string) =>
    html`<button type="button" class="btn ${look}" ${record} ${attribute}="${decision}">${text}</button>`;
  return html`<div class="kvl-admin-decisions">${button(no, "")}${button(yes, "soft")}</div>`;
}

/**
 * `record` is an attribute that names the record: by it, the card's element is kept when others come and go around
 * it.
 */
export function queueCard(record: Markup, title: MarkupValue, ...content: MarkupValue[]) {
  return html`<section class="kvl-admin-card kvl-admin-case" ${record}>${cardHead({ title })}${content}</section>`;
}
