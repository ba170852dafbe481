/*
 * Holds the admin console's outer element: its fixed frame, its opening and closing, and the one
 * place where its events are heard. startConsole draws the frame and attaches the handlers while
 * the element may still be outside the page; showConsole adds it on first use and opens it as a
 * layer. Other modules fill the frame's places by id, listen through onConsole and register
 * clearing work with whenConsoleCloses.
 */
import { session } from "../../client/session";
import { byId, closest, icon, isShown, onInside } from "../../common/dom";
import { draw, setAside } from "../../common/draw";
import { html } from "../../common/markup";
import { closeLayer, closesBy, openLayer } from "../../shell/layers";
import { drawsItself } from "../../shell/redraw";

/** The console covers the whole window, so it stands beside the app's frame. It joins the page at its first opening. */
let element: HTMLElement | undefined;

/**
 * Made on the first call and the same element ever after, so handlers can be attached before the
 * console is in the page.
 */
export function consoleElement(): HTMLElement {
  element ??= Object.assign(document.createElement("section"), {
    id: "kvlAdminPage",
    className: "kvl-admin-page hidden",
  });
  return element;
}

/** Handles what happens on a control of any page or of the drawer. */
export function onConsole(
  type: "click" | "submit" | "change" | "input",
  selector: string,
  handle: (control: HTMLElement) => unknown,
) {
  // The listener belongs to the console element and matches by selector, so controls drawn later
  // are covered without being registered again.
  onInside(consoleElement(), type, selector, (control, event) => {
    // Without this the browser would send the form itself and load a new page.
    if (type === "submit") event.preventDefault();
    // A promise from the handler is not awaited here.
    void handle(control);
  });
}

/**
 * Grows by registration only and runs in that order at every close, so each entry must bear being
 * run repeatedly.
 */
const tidyings: (() => void)[] = [];

/** Phone numbers and payees stay nowhere in the page once the console is closed. */
export function whenConsoleCloses(tidy: () => void) {
  tidyings.push(tidy);
}

/**
 * Meant to run once, since each run would attach the handlers again. The frame is drawn only here;
 * later redraws touch just the account, or close the console when the session has ended.
 */
export function startConsole() {
  draw(consoleElement(), frame());
  onConsole("click", "[data-admin-close]", closeConsole);
  onConsole("click", "[data-admin-picture]", enlarge);
  consoleElement().addEventListener("keydown", keepKeyInField);
  drawsItself(consoleElement(), () =>
    session() ? draw(byId("kvlAdminAccount"), account()) : closeConsole(),
  );
}

/** Enter on a tick would send its whole form, and Escape, which only closes a list or a calendar, all that is open. */
function keepKeyInField(event: KeyboardEvent) {
  // Only the default action is stopped, so other listeners still receive the key.
  if (event.key === "Enter" && closest(event.target, '[type="checkbox"]')) event.preventDefault();
  // Here the event itself is stopped, so listeners further out do not hear it, while the browser
  // still closes its own list.
  if (event.key === "Escape" && closest(event.target, "input, textarea, select")) event.stopPropagation();
}

export const isConsoleShown = () => isShown(consoleElement());

/**
 * Does nothing if already shown. The element joins the page once and stays there, so the viewer's
 * closing controls are wired only once too.
 */
export function showConsole() {
  if (isConsoleShown()) return;
  if (!consoleElement().isConnected) {
    byId("previewStage").append(consoleElement());
    closesBy(byId("kvlAdminViewer"), "[data-admin-picture-close], img");
  }
  openLayer(consoleElement());
}

export function closeConsole() {
  // A redraw without a session calls this even if the console was never opened; there is nothing
  // to close then.
  if (!consoleElement().isConnected) return;
  closeLayer(consoleElement());
  // Clears the typed search, which may be a phone number, then the enlarged picture, the account
  // and any toast, before the registered clearing work runs.
  byId<HTMLFormElement>("kvlAdminSearch").reset();
  byId("kvlAdminPicture").removeAttribute("src");
  for (const place of consoleElement().querySelectorAll("#kvlAdminAccount, .toast")) setAside(place);
  for (const tidy of tidyings) tidy();
}

/**
 * The ids are what other code looks these places up by, as the drawer does with kvlAdminDrawer.
 * Navigation, body, account and drawer start empty.
 */
function frame() {
  return html`<nav class="kvl-admin-sidebar" id="kvlAdminSidebar" aria-label="管理中心导航"></nav>
<header class="kvl-admin-topbar">
  <button type="button" data-admin-close aria-label="关闭管理中心">${icon("back")}</button>
  <form id="kvlAdminSearch" role="search" data-admin-global-search>${[
    html`<label class="control">${[
      icon("search", "small"),
      html`<input name="q" required maxlength="200" enterkeyhint="search" aria-label="全局搜索" placeholder="搜索6位用户号、手机号或昵称">`,
    ]}</label>`,
    html`<button type="submit" class="btn">搜索</button>`,
  ]}</form>
  <button type="button" class="bell" id="kvlAdminBell" data-admin-notifications title="管理通知">${icon("bell")}<i class="badge dot"></i></button>
  <div class="account" id="kvlAdminAccount"></div>
</header>
<div class="kvl-admin-body" id="kvlAdminBody" tabindex="-1"></div>
<aside class="kvl-admin-drawer" id="kvlAdminDrawer" role="dialog" aria-label="审计详情抽屉" aria-hidden="true" tabindex="-1"></aside>
<section class="viewer hidden" id="kvlAdminViewer" role="dialog" aria-modal="true" aria-label="图片查看">
  <header><h2>图片查看</h2><button type="button" data-admin-picture-close aria-label="关闭图片查看">${icon("close")}</button></header>
  <div><img id="kvlAdminPicture" alt=""></div>
</section>
<p class="toast" role="status"></p>`;
}

function account() {
  const { displayName = "", publicId = "" } = session()?.user ?? {};
  // Spreading splits by code point, so a first character stored as a surrogate pair stays whole.
  // An empty name has no first element and gives the fallback letter.
  return html`<span class="avatar letter">${[...displayName][0] ?? "管"}</span><b>${displayName || "平台管理员"}<small>${publicId || "管理员"}</small></b>`;
}

/**
 * One viewer serves all pictures, so source and description are replaced each time, and the scroll
 * position is reset lest the last picture's carry over.
 */
function enlarge(tile: HTMLElement) {
  const picture = byId<HTMLImageElement>("kvlAdminPicture");
  picture.src = tile.dataset.adminPicture ?? "";
  picture.alt = tile.querySelector("img")?.alt ?? "";
  openLayer(byId("kvlAdminViewer"));
  byId("kvlAdminViewer").scrollTo(0, 0);
}
