import { byId, isShown, show } from "../common/dom";
import { draw, selectorOf, setAside } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { closeLayer, liftLayer, openLayers, returnTo, topLayer } from "./layers";
import { readTogether } from "./lists";
import { setOut } from "./place";
import { drawsItself, redrawNow } from "./redraw";
import { markToast, notifyUnlessInUse } from "./toast";

/** One screen of a page that shows several, as a stack. Its controls are handled like those of any other screen. */
export interface View {
  /** Stands on the page as `data-kind`. With `id` it tells whether two views are the same. */
  kind: string;
  /** The record that it is about */
  id?: string;
  title: string | (() => string);
  draw: () => Markup;
  /** A button at the right of the title bar */
  headButton?: () => Markup;
  /** Fixed above and below the scrolling body */
  top?: () => Markup;
  foot?: () => Markup | undefined;
  /**
   * Reads what it shows: on opening, on coming back, and at every synchronisation while it is shown. Fails when anything
   * could not be read, so it goes through `readTogether`; after a write it is called through `refresh`.
   */
  read?: () => Promise<unknown>;
  /** Lets the view handle back itself, to end a selection for instance: true when it did. */
  takesBack?: () => boolean;
  /** The user has left it for good. */
  left?: () => void;
}

export interface PageOfViews {
  /** Adds the page's listeners and registers its drawing. */
  start: () => void;
  /** Pushes a view; back returns to the current one. If the view is already on the stack, goes back to it. */
  open: (view: View) => void;
  /** Shows a view in the place of the one that is shown. */
  replace: (view: View) => void;
  back: () => void;
  close: () => void;
  /** Nothing while the page is closed */
  shown: () => View | undefined;
}

interface Step {
  view: View;
  /** The control from which it was opened: back gives it the focus. */
  opener: Element | null;
  /** How far the view before it was scrolled */
  scrollTop: number;
  /** Brings back the view before it as it was: what was typed, how far it was scrolled, what lay over the page. */
  undo: () => void;
}

const ways = new Map<HTMLElement, Step[]>();

const last = (way: Step[] = []) => way[way.length - 1];

/**
 * A page of several views, with title, way back and scrolling. Its element holds a `header` with the back button,
 * an `h1` and `[data-view-button]`, then `[data-view-body]`; `[data-view-top]` and `[data-view-foot]` if needed.
 */
export function pageOfViews(id: string): PageOfViews {
  const way: Step[] = [];
  const page = () => byId(id);
  const body = () => page().querySelector("[data-view-body]") as HTMLElement;
  const shown = () => (isShown(page()) ? last(way)?.view : undefined);

  function start() {
    ways.set(page(), way);
    // With the focus on the body, a long text without any control can be scrolled by keyboard.
    body().tabIndex = 0;
    drawsItself(page(), () => drawView(page(), shown()));
    page()
      .querySelector("header > button")
      ?.addEventListener("click", () => shown()?.takesBack?.() || back());
  }

  function open(view: View, opener = document.activeElement, scrollTop = body().scrollTop) {
    if (!isShown(page())) leaveFrom(0);
    const earlier = way.findIndex((step) => step.view.kind === view.kind && step.view.id === view.id);
    if (earlier >= 0) {
      leaveFrom(earlier + 1);
      liftLayer(page());
      return void readOrTell(shown());
    }
    const putBack = setAside(body());
    const step: Step = { view, opener, scrollTop, undo: () => {} };
    way.push(step);
    const lower = liftLayer(page());
    step.undo = () => {
      putBack();
      body().scrollTop = scrollTop;
      lower();
    };
    body().scrollTop = 0;
    void readOrTell(view);
  }

  function replace(view: View) {
    const replaced = shown() && last(way);
    if (replaced) leaveFrom(way.length - 1);
    open(view, replaced?.opener, replaced?.scrollTop);
  }

  function back() {
    const { opener, scrollTop = 0 } = last(way) ?? {};
    if (way.length <= 1) return close();
    leaveFrom(way.length - 1);
    redrawNow();
    // Again: its kind and what stands above and below it decide how far it can be scrolled.
    body().scrollTop = scrollTop;
    returnTo(opener?.isConnected ? opener : drawnAnew(opener));
    void readOrTell(shown());
  }

  /** Only the body is put back as it was: what stands above and below it is drawn again. */
  function drawnAnew(opener: Element | null | undefined) {
    const alike = opener && [...page().querySelectorAll(selectorOf(opener))];
    return alike?.find((control) => !body().contains(control));
  }

  function close() {
    closeLayer(page());
    leaveFrom(0);
  }

  function leaveFrom(position: number) {
    for (const { view, undo } of way.splice(position).reverse()) {
      if (isShown(page())) undo();
      view.left?.();
    }
  }

  return { start, open: (view) => open(view), replace, back, close, shown };
}

/**
 * For a page that the user opens, turns or comes back to. It goes on showing what was known, so when that cannot be read
 * anew he is told, unless the page says so itself or he has gone on. Nor after word of a write that has led here: the
 * error would seem to be that write's, and he would pay again. Never fails.
 */
export async function readOrTell(shown: Pick<View, "read"> | undefined) {
  const isStillHere = setOut();
  const wasToldMore = markToast();
  let followsWrite = false;
  // That word comes in the same moment. What is told later, while he waits, is about something else.
  setTimeout(() => {
    followsWrite = wasToldMore();
  });
  try {
    await shown?.read?.();
  } catch (error) {
    if (isStillHere() && !followsWrite && !saysSoItself(topLayer())) notifyUnlessInUse(statusMessage(error));
  }
}

/** What is hidden, or stands at the end of a long page, tells nobody who has just opened it. */
function saysSoItself(page: HTMLElement | undefined) {
  const inSight = page?.getBoundingClientRect();
  return [...(page?.querySelectorAll("[data-read-again]") ?? [])].some((button) => {
    const { top, bottom } = button.getBoundingClientRect();
    return inSight && !button.closest(".hidden") && bottom >= inSight.top && top <= inSight.bottom;
  });
}

function drawView(page: HTMLElement, view: View | undefined) {
  if (!view) return;
  page.dataset.kind = view.kind;
  const title = typeof view.title === "string" ? view.title : view.title();
  const places = {
    "header > h1": html`${title}`,
    "[data-view-button]": view.headButton?.(),
    "[data-view-top]": view.top?.(),
    "[data-view-foot]": view.foot?.(),
    "[data-view-body]": view.draw(),
  };
  for (const [selector, markup] of Object.entries(places)) {
    const place = page.querySelector(selector);
    if (!place) continue;
    show(place, markup !== undefined);
    draw(place, markup ?? html``);
  }
}

/** Empties every page's stack at sign-out, so that no view's `left` runs under the next user. */
export function leaveAllViews() {
  for (const way of ways.values()) for (const { view } of way.splice(0).reverse()) view.left?.();
}

export function readShownViews(): Promise<unknown> {
  return readTogether(...openLayers().flatMap((layer) => last(ways.get(layer))?.view ?? []));
}

/** How often back has to be pressed until the tabs show. */
export function stepsToTabs(): number {
  return openLayers().reduce((sum, layer) => sum + (ways.get(layer)?.length ?? 1), 0);
}
