import { statusMessage } from "../backend/api";
import { syncPlatformState } from "../backend/platform";
import { byId, icon, isShown, onInside } from "../common/dom";
import { draw, html, type Markup } from "../common/markup";
import { closeLayer, openLayer } from "./layers";
import { drawsItself, redrawNow } from "./redraw";

/** A screen of the Mine area that has no page of its own. */
interface ServiceScreen {
  title: string;
  /** What it shows of the record that it was opened with, from what the app holds. */
  draw: (id: string) => Markup;
  /** Reads what it shows beyond the platform state: on opening, on coming back and on refreshing. */
  read?: (id: string) => Promise<unknown>;
  /** Stands in the head in place of the refresh button. */
  headButton?: Markup;
}

const screens = new Map<string, ServiceScreen>();

/** Names a screen, before the app starts. Its controls are handled like those of every other screen. */
export function addServiceScreen(kind: string, screen: ServiceScreen) {
  screens.set(kind, screen);
}

interface Opened {
  kind: string;
  id: string;
  screen: ServiceScreen;
  state: "reading" | "read" | { problem: string };
}

/** The way that the user came, the screen shown last. */
const opened: Opened[] = [];
const shown = () => opened[opened.length - 1];

export function startServicePage() {
  drawsItself(page(), drawServicePage);
  onInside(page(), "click", "[data-real-close]", closeServiceScreen);
}

/** Opens a screen over the one that is open; back leads there again. One that is on the way is returned to. */
export function openServiceScreen(kind: string, id = "") {
  const screen = screens.get(kind);
  if (!screen) throw new Error(`no service screen "${kind}"`);
  if (!isShown(page())) opened.length = 0;
  const earlier = opened.findIndex((entry) => entry.kind === kind && entry.id === id);
  if (earlier >= 0) opened.length = earlier;
  opened.push({ kind, id, screen, state: screen.read ? "reading" : "read" });
  showLast();
}

export function closeServiceScreen() {
  opened.pop();
  if (opened.length > 0) showLast();
  else closeLayer(page());
}

export async function refreshServicePage() {
  await syncPlatformState();
  await read(shown());
}

function showLast() {
  // What was typed on the last screen must not turn up in a field of this one.
  draw(byId("kvlRealServiceBody"), html``);
  openLayer(page());
  byId("kvlRealServiceBody").scrollTop = 0;
  void read(shown());
}

async function read(entry: Opened | undefined) {
  if (!entry?.screen.read) return;
  try {
    await entry.screen.read(entry.id);
    entry.state = "read";
  } catch (error) {
    entry.state = { problem: statusMessage(error) };
  }
  redrawNow();
}

function drawServicePage() {
  const entry = shown();
  if (!entry) return;
  const { kind, id, screen, state } = entry;
  page().dataset.kind = kind;
  draw(
    page().firstElementChild as Element,
    html`<button type="button" data-real-close aria-label="返回">${icon("back")}</button>
    <h1 id="kvlRealServiceTitle">${screen.title}</h1>
    ${screen.headButton ?? html`<button type="button" data-real-refresh aria-label="刷新">${icon("refresh")}</button>`}`,
  );
  draw(
    byId("kvlRealServiceBody"),
    state === "read"
      ? screen.draw(id)
      : state === "reading"
        ? html`<section class="kvl-real-card stack" aria-label="加载中"><i class="skeleton"></i><i class="skeleton"></i></section>`
        : html`<p class="kvl-real-empty">${state.problem}</p>`,
  );
}

const page = () => byId("kvlRealServicePage");
