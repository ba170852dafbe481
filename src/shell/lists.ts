import { onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { topLayer } from "./layers";

/** What a screen needs to know of data that are loaded from the server. */
export interface Source {
  isRead: boolean;
  problem: string;
  read: () => Promise<unknown>;
}

interface PagedSource {
  hasMore: boolean;
  problem: string;
  readMore: () => Promise<unknown>;
}

/** Draws the content once it is loaded; until then a loading text, or the error with a retry button. */
export function whenRead(source: Source, content: () => Markup, loadingText = "正在加载…"): Markup {
  if (source.isRead) return content();
  if (!source.problem) return html`<p class="empty" role="status">${loadingText}</p>`;
  return html`<div class="empty" role="alert">${source.problem}<p><button type="button" class="btn small" data-read-again="${numberOf(source.read)}">重新加载</button></p></div>`;
}

/** For a screen that shows nothing until several things are read. */
export function together(...sources: Source[]): Source {
  return {
    get isRead() {
      return sources.every(({ isRead }) => isRead);
    },
    get problem() {
      return sources.find(({ isRead, problem }) => !isRead && problem)?.problem ?? "";
    },
    read: () => readTogether(...sources),
  };
}

/** Fails like the first that has failed, but only when all are done: a page then shows what it says of them itself. */
export async function readTogether(...sources: { read?: () => Promise<unknown> }[]) {
  const outcomes = await Promise.allSettled(sources.map((source) => source.read?.()));
  for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
}

/** The footer of a paged list: loads the next page when it scrolls near, or when pressed. */
export function moreOf(
  { hasMore, problem, readMore }: PagedSource,
  { text = "加载更多", attribute = "" } = {},
): Markup | false {
  return (
    hasMore &&
    html`<button type="button" class="btn quiet wide ${problem && "failed"}" data-read-more="${numberOf(readMore)}" ${attribute}>${problem ? "加载失败，点击重试" : text}</button>`
  );
}

/** Markup can only name a read by a number. A read holds its whole list, so only the last drawn are kept. */
let drawnReads: { read: Source["read"]; number: number }[] = [];
let lastNumber = 0;

/**
 * Far more than all open screens have together. What they show is drawn again at every change, so it is never the
 * oldest.
 */
const MOST_KEPT = 30;

function numberOf(read: Source["read"]): number {
  const drawn = drawnReads.find((known) => known.read === read) ?? { read, number: ++lastNumber };
  drawnReads = [drawn, ...drawnReads.filter((other) => other !== drawn)].slice(0, MOST_KEPT);
  return drawn.number;
}

const NEAR_PX = 800;

export function startLists() {
  onInside(document.body, "click", "[data-read-again], [data-read-more]", (button) => void press(button));
  document.addEventListener("scroll", readOn, { capture: true, passive: true });
}

function readOn({ target }: Event) {
  if (!(target instanceof HTMLElement) || topLayer()?.contains(target) === false) return;
  if (target.scrollHeight - target.scrollTop - target.clientHeight > NEAR_PX) return;
  const button = target.querySelector<HTMLElement>("[data-read-more]:not(.failed):not(.busy)");
  if (button) void press(button);
}

async function press(button: HTMLElement) {
  button.classList.add("busy");
  const pressed = Number(button.dataset.readAgain ?? button.dataset.readMore);
  const drawn = drawnReads.find(({ number }) => number === pressed);
  await drawn?.read().catch(() => {});
  button.classList.remove("busy");
}
