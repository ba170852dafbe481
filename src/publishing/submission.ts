/*
 * Sends the opened form for review and deals with the outcome. `submit` takes over the fields on
 * screen, checks them, makes sure the fee is the one shown, and then sends, keeping the progress
 * in `sending`. A failure goes to `answerFailure`, which refreshes the account data and leads to
 * the faulty field, the identity gate or the recharge. From the recharge, `returnFromRecharge`
 * brings the user back to the steps without sending anything.
 */
import { membershipPlans, ownCommerce, profile } from "../client/account";
import { isRefusal } from "../client/api-error";
import type { Action } from "../client/area";
import { askAgainSoon } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { markPlace } from "../shell/place";
import { redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { balanceCents, wallet } from "../wallet/wallet";
import { openPublisherRecharge } from "../wallet/wallet-screen";
import { detailsOf, isShortOfMoney, requiredCents, submissionFault } from "./checks";
import { chargeOf } from "./cost";
import { clearFault } from "./faults";
import type { PublishForm } from "./form";
import { goToSteps, showFault, takeShownFields } from "./form-screen";
import { openIdentityGate } from "./identity-gate";
import { change, openedForm } from "./kept-forms";
import { submitForReview } from "./requests";
import { finishSubmission, sending, settleSubmissions } from "./sent-forms";

export const submitAction: Action = { control: '[data-publisher-action="submit-platform-v2"]', run: submit };

async function submit() {
  const form = openedForm();
  // The map has an entry from the first progress report on, even at a share of 0, so a second
  // press during sending does nothing.
  if (!form || sending.has(form)) return;
  // Must be read before `takeShownFields`, which may alter the form and with it the fee. If 10000
  // was shown and the fields now make 10500, the submission stops below.
  const shownCents = chargeOf(form)?.totalCents;
  takeShownFields();
  clearFault();
  const fault = submissionFault(form);
  if (fault) return showFault(form, fault);
  const expectedChargeCents = chargeOf(form)?.totalCents;
  // Reads what the fee depends on, but this attempt still ends at the next test; a later press can
  // reckon with the new data.
  if (expectedChargeCents === undefined) await Promise.all([ownCommerce.read(), membershipPlans.read()]);
  // Nobody pays a sum that he has not seen.
  if (expectedChargeCents === undefined || expectedChargeCents !== shownCents)
    return notify("费用已更新，请核对后重新提交");

  // Taken before the first wait of the sending, so that a later refusal opens nothing over another
  // page.
  const isStillHere = markPlace();
  const onProgress = (share: number) => {
    sending.set(form, share);
    redraw();
  };
  onProgress(0);
  change(form);
  try {
    // `finally` drops the progress entry before either the success or the `catch` branch goes on,
    // so the redraw after a failure no longer finds the form in sending.
    const sent = submitForReview(form, { expectedChargeCents, onProgress });
    finishSubmission(form, await sent.finally(() => sending.delete(form)));
  } catch (error) {
    redraw();
    if (form.isInDoubt) askAgainSoon(settleSubmissions);
    await answerFailure(form, error, isStillHere);
  }
}

/** Leads to what puts a refusal right; any other failure is only told. */
async function answerFailure(form: PublishForm, error: unknown, isStillHere: () => boolean) {
  if (!isRefusal(error)) throw error;
  const { field, stepNumber } = detailsOf(error);
  // The refusal shows that what the app knows of balance, fee or identity is out of date.
  await refresh(wallet, ownCommerce, membershipPlans, profile);
  // The user has gone elsewhere meanwhile, so the error is passed on instead of opening a page or
  // dialog.
  if (!isStillHere()) throw error;
  if (field) return showFault(form, { message: error.message, field, ...(stepNumber && { stepNumber }) });
  if (error.code === "REAL_NAME_REQUIRED") return openIdentityGate();
  if (!isShortOfMoney(error)) throw error;
  const balance = balanceCents("bounty");
  // The recharge takes whole currency units while the checks reckon in cents: 1250 cents become
  // 12.5.
  openPublisherRecharge({
    requiredAmount: requiredCents(error, balance) / 100,
    currentBalance: balance / 100,
  });
  notify(__DEMONSTRATION__ ? error.message : "悬赏钱包余额不足，请先充值；发布内容已保留");
}

/** However the recharge has ended, the publisher submits again himself. False when no form waits. */
export function returnFromRecharge(status: unknown): boolean {
  const form = openedForm();
  if (!form) return false;
  goToSteps(form);
  notify(
    status === "success"
      ? "充值已处理，已返回发布页面，请核对余额后重新提交"
      : "已返回发布页面，填写内容已保留",
  );
  return true;
}
