import { isDrawn } from "../common/draw";
import { topLayer } from "./layers";

/** The phone's back button. False means that there is nothing to leave: the phone goes on itself. */
export function handleAndroidBack(): boolean {
  if (topLayer()) return leaveLayer();
  const control = wayOutOfHost();
  if (control) lastPressed = { control, at: Date.now() };
  return press(control);
}

/** The host's way back that was pressed here last */
let lastPressed: { control: HTMLElement; at: number } | undefined;
/** Within this time, a button that asks the phone has made the phone ask the app. */
const ASKS_BACK_MS = 500;

/**
 * Presses the way back that the user sees on the topmost layer, so that whatever belongs to leaving that layer happens.
 * False when there is none.
 */
export const leaveLayer = () => press(wayOutOfLayer());

function press(control: HTMLElement | undefined): boolean {
  control?.click();
  return control !== undefined;
}

function wayOutOfLayer() {
  const layer = topLayer();
  return layer && wayBack(dialogsIn(layer).pop() ?? layer);
}

/** Over a tab, the page that holds the app may show a dialog of its own, or else a button that leads back. */
function wayOutOfHost() {
  const buttons = [...document.querySelectorAll<HTMLElement>(button)].filter(isVisible);
  const ways = [...dialogsIn(document).reverse().map(wayBack), ...buttons.filter(leadsBack)];
  // The app draws names that others have chosen: a poster on the home screen may be called 返回 too.
  return ways.find((control) => control && !isDrawn(control) && !isAsking(control));
}

/** A button that calls the app when it is pressed would be pressed for ever. A key only has its focus there. */
function isAsking(control: HTMLElement): boolean {
  if (control === lastPressed?.control && Date.now() - lastPressed.at < ASKS_BACK_MS) return true;
  const { event } = window;
  const isPressed = event?.target instanceof Node && control.contains(event.target);
  return isPressed && !(event instanceof KeyboardEvent);
}

const button = 'button, [role="button"]';

/** A screen may hold dialogs of its own; the last one covers the rest. */
const dialog = '.dialog, .sheet, [role="dialog"], [aria-modal="true"]';
const dialogsIn = (place: ParentNode) => [...place.querySelectorAll<HTMLElement>(dialog)].filter(isVisible);

/** Finds a layer's back or close control: by its id, class or data attribute, else by its label. */
function wayBack(surface: HTMLElement): HTMLElement | undefined {
  const inside = [...surface.querySelectorAll<HTMLElement>("*")];
  const buttons = inside.filter((element) => element.matches(button));
  const isCalledSo = surface.matches(dialog) ? closesDialog : leadsBack;
  return (
    inside.find((element) => isNamedSo(element) && isVisible(element)) ??
    buttons.find((control) => isCalledSo(control) && isVisible(control))
  );
}

/** `walletPageBack`, `taskMenuCancel`, `data-real-close`, `data-publisher-dialog="close"`, `publisher-workspace-back` */
function isNamedSo(element: HTMLElement): boolean {
  return (
    /(Back|Close|Cancel)$/.test(element.id) ||
    [...element.classList].some((name) => name.endsWith("-back")) ||
    [...element.attributes].some(
      ({ name, value }) => name.startsWith("data-") && (/-(back|close)$/.test(name) || value === "close"),
    )
  );
}

/** What is written on it must be the word alone: "关闭快审" and "取消报名" do more than close. */
function closesDialog(control: HTMLElement): boolean {
  const names = [control.getAttribute("aria-label"), control.id, control.className].join(" ");
  const text = control.textContent?.trim() ?? "";
  return /^(关闭|取消|返回.*)$/.test(text) || /关闭|取消|返回|close|cancel/i.test(names);
}

/** "返回悬赏列表顶部" only scrolls. */
function leadsBack(control: HTMLElement): boolean {
  return control.id !== "publisherScrollTop" && (control.getAttribute("aria-label") ?? "").includes("返回");
}

function isVisible(element: HTMLElement): boolean {
  const { width, height } = element.getBoundingClientRect();
  return (
    width > 0 &&
    height > 0 &&
    !element.closest('.hidden, [hidden], [aria-hidden="true"]') &&
    getComputedStyle(element).visibility !== "hidden"
  );
}
