import type { ServerApplication } from "../../contract/applications";
import { byId, hide, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { readStored, store } from "../common/storage";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { isSending, stopSending, uploadedShare } from "./proof-sending";
import { proofOf } from "./sent-proofs";

/** What stands between a complete proof and its submission, and what follows it. */
export function startSubmitDialogs() {
  closesBy(byId("submitConfirm"), "#submitConfirmCancel", () => {
    closeSubmitConfirm();
    stopSending();
  });
}

/** The dialog shows the progress of all uploads, because it hides the pictures that show their own. */
export function drawSubmitProgress(application: ServerApplication | undefined) {
  const shares =
    application && isSending(application)
      ? [...proofOf(application).pictures.values()].map(uploadedShare)
      : [];
  const percent = Math.round((100 * shares.reduce((sum, share) => sum + share, 0)) / shares.length);
  draw(
    byId("submitProgress"),
    html`${shares.length > 0 && html`<small>图片上传中 ${percent}%</small><i class="progress" role="progressbar" aria-label="图片上传中" aria-valuenow="${percent}" style="--done: ${percent}%"></i>`}`,
  );
}

const DISMISSED_KEY = "korvel-submit-confirm-dismissed";
let isDismissed = readStored(DISMISSED_KEY) === "1";

/** The worker has asked not to be asked again. */
export const submitsAtOnce = () => isDismissed;

/** `label` names a second or third proof. */
export function openSubmitConfirm(label: string, isUnchanged: boolean) {
  byId<HTMLInputElement>("submitNoRemind").checked = false;
  byId("submitConfirmTitle").textContent = label ? `确认${label}提交` : "提交提示";
  byId("submitConfirmOk").textContent = label ? `提交${label}` : "确认提交";
  draw(
    byId("submitConfirmText"),
    isUnchanged
      ? html`资料还没有修改，原样提交也会用掉<b>${label}</b>。`
      : label
        ? html`原提交资料会保留，本次修改将作为<b>${label}</b>同步给悬赏主。`
        : html`请按照任务要求提交真实、清晰的验证信息。提交无关、虚假或历史资料，情节严重将<b>封禁冻结！</b>`,
  );
  openLayer(byId("submitConfirm"));
}

export function closeSubmitConfirm() {
  closeLayer(byId("submitConfirm"));
}

export function rememberNoRemind() {
  if (!byId<HTMLInputElement>("submitNoRemind").checked) return;
  isDismissed = true;
  store(DISMISSED_KEY, "1");
}

let closing = 0;

/** It goes by itself, so it is no layer: the phone's back button leaves what lies below. */
export function showSubmitSuccess(message: string) {
  byId("submitSuccessText").textContent = message;
  show(byId("submitSuccess"));
  clearTimeout(closing);
  closing = window.setTimeout(hideSubmitSuccess, 2600);
}

export const hideSubmitSuccess = () => hide(byId("submitSuccess"));
