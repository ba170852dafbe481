import { ApiError } from "../backend/api-error";
import { html } from "../common/markup";
import { openPersonalDialog, personalPage } from "./personal-screen";

/** Another phone or payout account needs a recent sign-in. That refusal comes with the way there. */
export function offerSignIn(error: unknown) {
  if (!(error instanceof ApiError && error.code === "SIGN_IN_AGAIN" && personalPage.shown())) throw error;
  openPersonalDialog(html`<h2 id="personalDialogTitle">需要重新登录</h2>
  <p>${error.message}</p>
  <div class="actions even"><button type="button" class="btn" data-personal-dialog="close">取消</button><button type="button" class="btn primary" data-personal-dialog="sign-out">退出并重新登录</button></div>`);
}
