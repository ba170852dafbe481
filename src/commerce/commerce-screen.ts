/*
 * Opens the commerce page at the view that was asked for, and ties the controls of the page and
 * its dialog to what they do. A press either changes `chosen` and redraws, asks a question in the
 * dialog, or opens another view. `shelf` is set at each opening, and later tells the record button
 * whose purchases to list.
 */
import { byId, onInside } from "../common/dom";
import { ownTask } from "../publisher/own-tasks";
import { closeDialog } from "../shell/dialog";
import { openEntry } from "../shell/entries";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { pageOfViews } from "../shell/views";
import { type PackKind, packWords } from "./holdings";
import { membershipView } from "./membership-view";
import { chosen, chosenPack, chosenPlan } from "./offers";
import { packView } from "./pack-view";
import { askForPack, askForPlan } from "./purchase-dialogs";
import { recordView, type Shelf } from "./record-view";
import { askForUse } from "./use-dialog";

/** Where memberships and packs are bought, over whatever has led there. */
export const commercePage = pageOfViews("commercePage");

/**
 * The kind of goods that the page was last opened for
 */
let shelf: Shelf = "membership";

/** "membership", "refresh", "top", or one of them after "records-" */
export function openCommercePage(mode = "membership") {
  // "records-top" gives "top": the packs open first and their records over them. "top" alone stops
  // at the packs, and a name that is not known leads to memberships.
  const name = mode.replace("records-", "");
  shelf = name === "refresh" || name === "top" ? name : "membership";
  closeDialog("commerceDialog");
  commercePage.close();
  commercePage.open(shelf === "membership" ? membershipView() : packView(shelf));
  if (name !== mode) commercePage.open(recordView(shelf));
}

export function startCommercePage() {
  commercePage.start();
  // Listens on the page and the dialog alike, as the same kind of control may stand in either.
  function pressed(selector: string, handle: (control: HTMLElement) => void) {
    for (const id of ["commercePage", "commerceDialog"]) onInside(byId(id), "click", selector, handle);
  }
  // The attribute both finds the control and carries the choice, which goes into `chosen` under
  // `what`. Views read it from there, hence the redraw.
  const chooses = (attribute: string, what: keyof typeof chosen) =>
    pressed(`[${attribute}]`, (control) => {
      chosen[what] = control.getAttribute(attribute) ?? "";
      redraw();
    });

  pressed("#commerceRecordButton", () => commercePage.open(recordView(shelf)));
  chooses("data-plan-id", "plan");
  chooses("data-membership-channel", "channel");
  pressed('[data-commerce-action="membership-pay"]', () => askForPlan(chosenPlan()));
  pressed('[data-commerce-action="open-bounty-wallet"]', () => {
    // The commerce page lies over whatever led to it, so it is closed before the wallet is opened.
    commercePage.close();
    openEntry("bounty-wallet");
  });
  for (const kind of ["refresh", "top"] as const) {
    chooses(`data-${kind}-package`, kind);
    pressed(`[data-commerce-action="buy-${kind}"]`, () => askForPack(kind, chosenPack(kind)));
    pressed(`[data-use-${kind}]`, (control) => useOn(control.getAttribute(`data-use-${kind}`), kind));
    pressed(`[data-commerce-dialog="buy-task-pack"][data-kind="${kind}"]`, () => showPacks(kind));
  }
}

/**
 * Looks the task up at the moment of the press, since its state may have changed after drawing.
 * One that is no longer known gets the same message as one that is not active.
 */
function useOn(taskId: string | null, kind: PackKind) {
  const task = ownTask(taskId ?? "");
  if (task?.status === "active") askForUse(kind, task);
  else showToast(`只有展示中的任务可以${packWords[kind].verb}`);
}

function showPacks(kind: PackKind) {
  closeDialog("commerceDialog");
  showToast(`请先购买${packWords[kind].pack}`);
  // Only the body scrolls: `scrollIntoView` would move the frame around it too.
  const body = byId("commercePageBody");
  const packs = body.querySelector<HTMLElement>(".commerce-packs");
  // Other views have no packs to scroll to; the toast alone must do.
  if (!packs) return;
  // Puts the packs in the middle of the body. With packs 200 high at 900, and a body 600 high at
  // 100, it is 900 - 100 - 200 = 600, which leaves 200 above and below. Both offsets must be
  // measured from the same ancestor, so the body itself must not become a positioned element.
  const top = packs.offsetTop - body.offsetTop - (body.clientHeight - packs.offsetHeight) / 2;
  body.scrollTo({ top, behavior: "smooth" });
}
