import { isPhone } from "../../rules/phones";
import { profile, syncOwnUser } from "../backend/account";
import type { Action } from "../backend/actions";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { addOutsideStep, checkOutsideSteps } from "../backend/outside-steps";
import { bindings } from "../backend/payout-bindings";
import { refresh } from "../backend/remote";
import { byId } from "../common/dom";
import { dataUrlOf, shrinkPicture } from "../shell/pictures";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { invite } from "./invitation";
import { payoutAccount } from "./payout-accounts";
import { showCaptcha } from "./personal-forms";
import { closePersonalDialog, showPersonalView } from "./personal-screen";

/** What users change about themselves. */
export const personalActions: Action[] = [
  { control: '[data-personal-dialog="save-nickname"]', run: saveNickname },
  { control: "#personalAvatarUpload", on: "change", run: (picker) => saveAvatar(picker as HTMLInputElement) },
  { control: '[data-personal-action="phone"]', run: openPhoneChange },
  { control: '[data-personal-action="refresh-captcha"]', run: loadCaptcha },
  { control: '[data-personal-action="send-code"]', run: sendCode },
  { control: '[data-personal-action="save-phone"]', run: changePhone },
  { control: '[data-personal-action="save-alipay"]', run: saveAlipay },
  { control: '[data-personal-action="real-name"]', run: verifyRealName },
  { control: '[data-personal-action="sync-real-name"]', run: readRealName },
  { control: '[data-personal-action="bind-inviter"]', run: bindInviter },
  { control: '[data-personal-action="invite-risk-appeal"]', run: appealDeviceCase },
];

const textOf = (id: string) => byId<HTMLInputElement>(id).value.trim();

/** The signed-in user names themselves in other places too. */
const syncPerson = () => Promise.all([syncOwnUser().catch(() => {}), refresh(profile)]);

/** What depends on the identity and the accounts of a user */
const syncIdentity = () => refresh(profile, bindings);

async function saveNickname() {
  const displayName = textOf("personalNicknameInput");
  if (displayName.length < 2 || displayName.length > 12) return showToast("昵称须为2—12个字符");
  await api("PATCH /profile", { body: { displayName } });
  await syncPerson();
  closePersonalDialog();
  showToast(__DEMONSTRATION__ ? "昵称已更新" : "昵称已保存到真实账号");
}

async function saveAvatar(picker: HTMLInputElement) {
  const [picture] = picker.files ?? [];
  if (!picture) return;
  const avatarUrl = await dataUrlOf(await shrinkPicture(picture));
  const changed = await api("PATCH /profile", { body: { avatarUrl } });
  profile.set(changed.profile);
  showToast(__DEMONSTRATION__ ? "头像已更新" : "头像已保存到真实账号");
}

/** How far the proof of the new number has come */
const proof = { captchaId: "", smsChallengeId: "" };
const purpose = "change_phone";

async function openPhoneChange() {
  showPersonalView("phone");
  await loadCaptcha();
}

async function loadCaptcha() {
  const { captchaId, imageDataUrl } = await api("POST /auth/captcha", { body: { purpose } });
  proof.captchaId = captchaId;
  showCaptcha(imageDataUrl);
  redraw();
}

async function sendCode() {
  const phone = textOf("personalPhoneInput");
  const captchaCode = textOf("personalPhoneCaptchaCode");
  if (!isPhone(phone) || !captchaCode) return showToast("请先填写新手机号和图形验证码");
  try {
    const { smsChallengeId } = await api("POST /auth/sms/send", {
      body: { phone, captchaId: proof.captchaId, captchaCode, purpose },
    });
    proof.smsChallengeId = smsChallengeId;
    showToast("短信验证码已发送");
  } catch (error) {
    byId<HTMLInputElement>("personalPhoneCaptchaCode").value = "";
    await loadCaptcha().catch(() => {});
    throw error;
  }
}

async function changePhone() {
  const phone = textOf("personalPhoneInput");
  const smsCode = textOf("personalPhoneCode");
  if (!isPhone(phone) || !smsCode) return showToast("请填写正确手机号和短信验证码");
  const { smsVerificationToken } = await api("POST /auth/sms/verify", {
    body: { phone, smsChallengeId: proof.smsChallengeId, smsCode, purpose },
  });
  await api("POST /profile/phone", { body: { phone, smsVerificationToken } });
  await syncPerson();
  showPersonalView("overview");
  showToast("手机号已安全更换");
}

const isAlipayAccount = (text: string) =>
  text.length >= 5 && text.length <= 50 && /^(1\d{10}|[^\s@]+@[^\s@]+\.[^\s@]+)$/.test(text);

async function saveAlipay() {
  const account = textOf("personalAlipayInput");
  if (!isAlipayAccount(account)) return showToast("请输入有效账户信息");
  await api("PUT /profile/bindings/alipay", { body: { account } });
  await syncIdentity();
  showPersonalView("overview");
  showToast("账户资料已提交，等待平台核验");
}

/** Name and number stand in the fields and nowhere else on the device. */
async function verifyRealName() {
  const name = textOf("personalRealNameInput");
  const idNumber = textOf("personalIdNumberInput").toUpperCase();
  const alipayAccount = textOf("personalIdentityAlipayInput");
  if (name.length < 2 || name.length > 40) return showToast("请填写本人真实姓名");
  if (!/^\d{17}[\dX]$/.test(idNumber)) return showToast("请填写正确的18位身份证号");
  if (!isAlipayAccount(alipayAccount)) return showToast("请输入本人支付宝手机号或邮箱");
  const { verification } = await keyedWrite(
    { prefix: "real-name", scope: [name, idNumber, alipayAccount] },
    (idempotencyKey) =>
      api("POST /profile/real-name", { body: { name, idNumber, alipayAccount, idempotencyKey } }),
  );
  if (verification.status === "pending") {
    addOutsideStep({ kind: "real-name", verificationId: verification.id, expectsAlipay: true });
  }
  await syncIdentity();
  showToast(outcomes[verification.status]);
}

const outcomes = {
  verified: "实名认证已通过",
  pending: "实名认证正在处理，请稍后刷新",
  rejected: "姓名与身份证号核验未通过，请检查后重试",
  failed: "实名认证服务暂时不可用，请稍后重试",
};

async function readRealName() {
  await syncIdentity();
  if (profile.value?.realNameStatus === "pending") showToast("认证结果尚未返回，请稍后再试");
}

checkOutsideSteps("real-name", async ({ expectsAlipay }) => {
  await syncIdentity();
  const status = profile.value?.realNameStatus;
  const isBound = !expectsAlipay || payoutAccount("alipay").status !== undefined;
  if (status === "verified" && isBound) return () => showToast("实名认证已由服务端确认");
  if (status === "rejected" || status === "failed")
    return () => showToast("实名认证未通过，请查看服务端状态");
  return null;
});

async function bindInviter() {
  const inviterPublicId = textOf("personalInviterInput");
  if (!/^\d{6}$/.test(inviterPublicId)) return showToast("请输入6位邀请人用户号");
  const { relationStatus, reasonCode } = await api("POST /invites/bind", { body: { inviterPublicId } });
  await refresh(invite);
  if (relationStatus === "bound") showToast("邀请关系已保存");
  else if (reasonCode) showToast("检测到设备重复，当前邀请人为官方，可提交申诉");
  else showToast("邀请关系尚未建立，请查看当前状态");
}

async function appealDeviceCase() {
  const riskCaseId = invite.value?.invitation.riskCaseId;
  const reason = prompt("请说明设备重复申诉原因（不少于10个字）", "")?.trim();
  if (!reason || !riskCaseId) return;
  if (reason.length < 10) return showToast("申诉原因不少于10个字");
  await keyedWrite({ prefix: "invite-risk-appeal", scope: [riskCaseId, reason] }, (idempotencyKey) =>
    api("POST /invites/risk-cases/:riskCaseId/appeal", { riskCaseId, body: { reason, idempotencyKey } }),
  );
  await refresh(invite);
  showToast("申诉已提交，等待人工核验");
}
