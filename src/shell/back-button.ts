import { topLayer } from "./layers";

/**
 * The phone's back button. It presses the way back that the user sees on the topmost layer, so that whatever
 * belongs to leaving that layer happens. False means that there is nothing to leave: the phone goes on itself.
 */
export function handleAndroidBack(): boolean {
  const layer = topLayer();
  if (!layer) return false;
  const dialogs = [...layer.querySelectorAll<HTMLElement>(dialog)].filter(isVisible);
  const control = wayBack(dialogs[dialogs.length - 1] ?? layer);
  control?.click();
  return control !== undefined;
}

/** A screen may hold dialogs of its own; the last one covers the rest. */
const dialog = '.dialog, .sheet, [role="dialog"], [aria-modal="true"]';

/** Finds a layer's back or close control: by its id, class or data attribute, else by its label. */
function wayBack(surface: HTMLElement): HTMLElement | undefined {
  const inside = [...surface.querySelectorAll<HTMLElement>("*")];
  const buttons = inside.filter((element) => element.matches('button, [role="button"]'));
  const isCalledSo = surface.matches(dialog) ? closesDialog : leadsBack;
  return (
    inside.find((element) => isNamedSo(element) && isVisible(element)) ??
    buttons.find((button) => isCalledSo(button) && isVisible(button))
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
function closesDialog(button: HTMLElement): boolean {
  const names = [button.getAttribute("aria-label"), button.id, button.className].join(" ");
  const text = button.textContent?.trim() ?? "";
  return /^(关闭|取消|返回.*)$/.test(text) || /关闭|取消|返回|close|cancel/i.test(names);
}

/** "返回悬赏列表顶部" only scrolls. */
function leadsBack(button: HTMLElement): boolean {
  return button.id !== "publisherScrollTop" && (button.getAttribute("aria-label") ?? "").includes("返回");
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
