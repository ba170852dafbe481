import { type Dialog, openDialog, shownDialog } from "../publisher/publisher-dialog";

const confirmations = new WeakMap<Dialog, (dialog: Dialog) => Promise<void>>();

/** A dialog whose button does what it said when it opened, whatever has been read since. */
export function askToConfirm(dialog: Dialog, confirm: (dialog: Dialog) => Promise<void>) {
  confirmations.set(dialog, confirm);
  openDialog(dialog);
}

/** The `run` of such a button */
export function confirmShown() {
  const dialog = shownDialog();
  return dialog && confirmations.get(dialog)?.(dialog);
}
