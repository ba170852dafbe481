import { ApiError } from "../backend/api-error";
import { html } from "../common/markup";
import { dialogButtons, openDialog } from "../shell/dialog";
import { personalPage } from "./personal-screen";

/** Another phone or payout account needs a recent sign-in. That refusal comes with the way there. */
export function offerSignIn(error: unknown) {
  if (!(error instanceof ApiError && error.code === "SIGN_IN_AGAIN" && personalPage.shown())) throw error;
  const button = html`<button type="button" class="btn primary" data-personal-dialog="sign-out">退出并重新登录</button>`;
  openDialog({
    frame: "personalDialog",
    title: "需要重新登录",
    draw: () => html`<p>${error.message}</p>${dialogButtons(button, "取消", "personal")}`,
  });
}
