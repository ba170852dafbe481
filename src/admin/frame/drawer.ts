import { type Remote, refresh, remote } from "../../client/remote";
import { byId, icon } from "../../common/dom";
import { draw, setAside } from "../../common/draw";
import { html, type MarkupValue } from "../../common/markup";
import { whenRead } from "../../shell/lists";
import { drawsItself, redrawNow } from "../../shell/redraw";
import { consoleElement, onConsole, whenConsoleCloses } from "./console";

/** `title` and `draw` are called at every redraw. */
export interface Drawer {
  title: () => string;
  /** The small line over the title */
  above?: string;
  draw: () => MarkupValue;
}

let shown: Drawer | undefined;
let opener: Element | null = null;

const panel = () => byId("kvlAdminDrawer");

/** The page beside the drawer stays in use, and the drawer stays open when another page comes. */
export function openDrawer(drawer: Drawer) {
  if (!panel().contains(document.activeElement)) opener = document.activeElement;
  shown = drawer;
  setAside(panel());
  setOpen(true);
  redrawNow();
  panel().focus({ preventScroll: true });
}

/** After a write, name the drawer that it came from: another one, opened meanwhile, stays. */
export function closeDrawer(drawer = shown) {
  if (drawer !== shown) return;
  shown = undefined;
  if (opener instanceof HTMLElement && panel().contains(document.activeElement))
    opener.focus({ preventScroll: true });
  setOpen(false);
}

export const shownDrawer = () => shown;

interface Detail<Value> {
  title: string;
  /** The title once it is read */
  titleOf?: (value: Value) => string;
  loading?: string;
  ask: () => Promise<Value>;
  draw: (value: Value) => MarkupValue;
}

/** Opens at once and reads inside. What is given back reads again in place. */
export function openDetailDrawer<Value>(detail: Detail<Value>): Remote<Value | undefined> {
  const source = remote<Value | undefined>(detail.ask, undefined);
  openDrawer({
    title: () => (source.value !== undefined && detail.titleOf?.(source.value)) || detail.title,
    draw: () =>
      whenRead(
        source,
        () => html`${source.value !== undefined && detail.draw(source.value)}`,
        detail.loading,
      ),
  });
  void refresh(source);
  return source;
}

export function startDrawer() {
  drawsItself(consoleElement(), drawDrawer);
  onConsole("click", "[data-admin-drawer-close]", () => closeDrawer());
  whenConsoleCloses(() => {
    closeDrawer();
    setAside(panel());
  });
}

function setOpen(isOpen: boolean) {
  panel().classList.toggle("open", isOpen);
  // Set before the closing animation ends, so that the next press of back already closes the console.
  panel().setAttribute("aria-hidden", String(!isOpen));
}

function drawDrawer() {
  if (!shown) return;
  draw(
    panel(),
    html`<header class="kvl-admin-drawer-head">${[
      html`<div><small>${shown.above ?? "真实数据详情"}</small><h2>${shown.title()}</h2></div>`,
      html`<button type="button" data-admin-drawer-close aria-label="关闭详情">${icon("close")}</button>`,
    ]}</header>${shown.draw()}`,
  );
}
