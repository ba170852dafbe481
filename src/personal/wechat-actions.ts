import { WECHAT_CODE_MINUTES } from "../../rules/deadlines";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import type { Action } from "../client/area";
import { session } from "../client/session";
import { readAnew } from "../client/synchronise";
import { isInsideWechat } from "../client/web-view";
import { byId, onInside } from "../common/dom";
import { html } from "../common/markup";
import { readStored, store } from "../common/storage";
import { copyText } from "../shell/copy";
import { closeDialog, type Dialog, dialogButtons, openDialog, shownDialog } from "../shell/dialog";
import { markPlace } from "../shell/place";
import { showToast } from "../shell/toast";
import { payoutAccount } from "./payout-accounts";
import { openPersonalPage, personalPage } from "./personal-screen";

/** The user agrees in WeChat, here or on another phone, while the app asks the server how it went. */
export const wechatActions: Action[] = [
  { control: '[data-personal-action="start-wechat-oauth"]', run: startBinding },
];

export function startWechatLink() {
  onInside(
    byId("personalDialog"),
    "click",
    '[data-personal-dialog="wechat-open-or-copy"]',
    openOrCopyWechatLink,
  );
  if (!readStored(LEFT_KEY, "sessionStorage")) return;
  store(LEFT_KEY, null, "sessionStorage");
  openPersonalPage("wechat");
}

/** Inside WeChat the app itself makes way for the consent. It begins anew afterwards, where the user has left it. */
const LEFT_KEY = "kvl.left-for-wechat.v1";

interface Request {
  id: string;
  authorizationUrl: string;
  token: string | undefined;
  dialog: Dialog;
}

/** Only the newest request is followed, and only for the user who made it. */
let current: Request | null = null;
const isCurrent = (request: Request) => request === current && request.token === session()?.token;

const FIRST_CHECK_MS = 1200;
const NEXT_CHECK_MS = 1800;

async function startBinding() {
  const question = "重新授权会把当前微信账号换成这次授权的微信，确认继续吗？";
  if (payoutAccount("wechat").status === "verified" && !confirm(question)) return;
  const isStillHere = markPlace();
  const { bindingRequest, authorizationUrl, qrCodeDataUrl } = await api(
    "POST /auth/wechat/official-account/bind/start",
    { body: {} },
  );
  if (!bindingRequest?.id || !authorizationUrl || !qrCodeDataUrl) throw new Error("微信授权服务返回不完整");
  if (!isStillHere()) return;
  const dialog = codeDialog(qrCodeDataUrl);
  current = { id: bindingRequest.id, authorizationUrl, token: session()?.token, dialog };
  openDialog(dialog);
  follow(current, FIRST_CHECK_MS);
}

function follow(request: Request, inMs: number) {
  setTimeout(async () => {
    if (!isCurrent(request)) return;
    const status = await statusOf(request).catch((error) =>
      error instanceof ApiError && error.status === 401 ? "signed-out" : "pending",
    );
    if (status === "signed-out" || !isCurrent(request)) return;
    // Some servers tell the steps between, too.
    if (status !== "completed" && status !== "failed" && status !== "expired")
      return follow(request, NEXT_CHECK_MS);
    current = null;
    if (status === "completed") finish(request);
    else if (shownDialog("personalDialog") === request.dialog) openDialog(failureDialog(status));
  }, inMs);
}

async function statusOf({ id }: Request) {
  return (await api("GET /auth/wechat/official-account/bind/:requestId", { requestId: id })).bindingRequest
    .status;
}

/** The user may have gone on to another view or dialog meanwhile, which then stays. */
function finish({ dialog }: Request) {
  closeDialog(dialog);
  if (personalPage.shown()?.kind === "wechat") personalPage.back();
  // Reads everything, because the page beneath may depend on the binding, as the newcomer's missions do.
  void readAnew();
  showToast("微信授权绑定成功");
}

async function openOrCopyWechatLink() {
  if (!current) return;
  if (isInsideWechat()) {
    store(LEFT_KEY, "1", "sessionStorage");
    return location.assign(current.authorizationUrl);
  }
  await copyText(current.authorizationUrl, "微信授权链接已复制", "复制失败，请使用另一台手机扫描二维码");
}

const codeDialog = (qrCode: string): Dialog => ({
  frame: "personalDialog",
  title: "微信授权绑定",
  draw: () => html`<p>请使用本人微信扫一扫完成授权。授权成功后，榕帆集会自动更新绑定状态。</p>
  <img class="personal-code" src="${qrCode}" alt="微信授权二维码" width="230" height="230" />
  <p class="fine">二维码${WECHAT_CODE_MINUTES}分钟内有效；${isInsideWechat() ? "要绑定的就是当前微信时，无需扫码，直接点“在微信中继续”。" : "只有一部手机时，可保存或截图二维码，再到微信扫一扫中从相册选择，也可复制链接发送到微信文件传输助手后打开。"}</p>
  ${dialogButtons(html`<button type="button" class="btn primary" data-personal-dialog="wechat-open-or-copy">${isInsideWechat() ? "在微信中继续" : "复制微信链接"}</button>`, "稍后再绑", "personal")}`,
});

const failureDialog = (status: "failed" | "expired"): Dialog => ({
  frame: "personalDialog",
  title: "微信绑定未完成",
  draw: () => html`<p>${status === "expired" ? "二维码已过期，请关闭后重新发起。" : "微信授权没有完成，请关闭后重新发起。"}</p>
  ${dialogButtons(html`<button type="button" class="btn primary" data-personal-action="start-wechat-oauth">重新发起</button>`, "关闭", "personal")}`,
});
