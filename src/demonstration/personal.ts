/*
 * Answers the buttons of the personal page for phone, Alipay account and avatar. Each handler
 * reads its fields by id, stops at the first fault with a toast, and otherwise saves to the
 * account record. A change that succeeds ends in the same closing steps, which leave the form and
 * read the person again.
 */
import type { CreateCaptcha } from "../../contract/account";
import type { Reply } from "../../contract/endpoint";
import { maskAccount } from "../../rules/masks";
import { isPhone } from "../../rules/phones";
import type { Action } from "../client/area";
import { newId } from "../client/demonstration";
import { readPerson, textOf } from "../personal/personal-actions";
import { personalPage } from "../personal/personal-screen";
import { showToast } from "../shell/toast";
import { accountRecord, saveAccount } from "./account";
import { startSmsCountdown } from "./sms-countdown";

/** Phone and Alipay account without a server: no SMS is sent, any six digits pass, and nothing waits for a check. */
export const personalActions: Action[] = [
  { control: '[data-personal-action="send-code"]', run: sendCode },
  { control: '[data-personal-action="save-phone"]', run: changePhone },
  { control: '[data-personal-action="save-alipay"]', run: changeAlipay },
  {
    control: "#personalAvatarUpload",
    on: "change",
    // Takes the event only for a faulty picture; a good one, or no choice at all, is not this
    // row's concern.
    when: (picker) => avatarFault(picker) !== undefined,
    run: (picker) => showToast(avatarFault(picker) ?? ""),
  },
];

export const personalAnswers = { "POST /auth/captcha": drawCaptcha };

/** Only for the look of the form: nobody checks the answer. */
function drawCaptcha(): Reply<typeof CreateCaptcha> {
  const captchaId = newId();
  const code = captchaId.slice(0, 4).toUpperCase();
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 168 64" width="168" height="64"><text x="84" y="46" text-anchor="middle" font-family="monospace" font-size="40" letter-spacing="8" rotate="-9 7 -4 10" fill="#464646">${code}</text></svg>`;
  // The picture must be encoded: a bare # in its fill colour would start the fragment of the URL
  // and cut the image off.
  return { captchaId, imageDataUrl: `data:image/svg+xml,${encodeURIComponent(picture)}` };
}

const AVATAR_MEGABYTES = 5;

/**
 * Undefined means that nothing is wrong, and also that no file was chosen. The size limit is
 * inclusive: exactly 5 × 1024 × 1024 = 5242880 bytes still pass.
 */
function avatarFault(picker: HTMLElement): string | undefined {
  const [picture] = (picker as HTMLInputElement).files ?? [];
  if (!picture) return;
  if (!/^image\/(jpeg|png|webp)$/.test(picture.type)) return "请选择JPG、PNG或WebP图片";
  if (picture.size > AVATAR_MEGABYTES * 1024 * 1024) return `头像图片不能超过${AVATAR_MEGABYTES}MB`;
}

function sendCode() {
  if (!isPhone(textOf("personalPhoneInput"))) return showToast("请先填写正确的新手机号");
  startSmsCountdown();
  showToast("验证码已发送");
}

/**
 * The number is compared with the saved one before the code is looked at, so nothing is stored
 * until all three checks have passed.
 */
function changePhone() {
  const phone = textOf("personalPhoneInput");
  if (!isPhone(phone)) return showToast("请输入正确的11位手机号");
  if (phone === accountRecord().phone) return showToast("新手机号不能与当前手机号相同");
  if (!/^\d{6}$/.test(textOf("personalPhoneCode"))) return showToast("请输入6位短信验证码");
  saveAccount({ phone });
  finish("手机号已更换");
}

function changeAlipay() {
  const account = textOf("personalAlipayInput");
  if (account.length < 5) return showToast("请输入有效的支付宝账号");
  // Only the masked form is kept; the account as typed is not saved.
  saveAccount({ alipayMasked: maskAccount(account) });
  finish("支付宝账户已更新");
}

/**
 * Called after saving, so that the person read again already has the change. The toast does not
 * wait for that reading.
 */
function finish(message: string) {
  personalPage.back();
  void readPerson();
  showToast(message);
}
