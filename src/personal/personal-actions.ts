/*
 * Carries out the changes users make to their own account: nickname, avatar, phone, Alipay
 * account, identity, inviter and appeal. The personalActions table ties page controls to handlers,
 * which check the fields, write to the server, bring the shared remotes up to date and report in a
 * toast. Writes to the profile and the Alipay account go through writeOrCheck with a test that
 * recognises the change in what the server tells; identity and appeal go through keyedWrite with
 * an idempotency key. State that a test compares with must be captured before its write starts.
 * Verifications still pending are followed up by followVerifications.
 */
import {
  LONGEST_ALIPAY_ACCOUNT,
  LONGEST_NICKNAME,
  NICKNAME_LENGTH_FAULT,
  SHORTEST_APPEAL,
  SHORTEST_NICKNAME,
} from "../../contract/choices";
import type { Body } from "../../contract/endpoint";
import type { ChangeProfile, Profile } from "../../contract/profile";
import { maskAccount } from "../../rules/masks";
import { isPhone } from "../../rules/phones";
import { profile, syncOwnUser } from "../client/account";
import { api } from "../client/api";
import { isUnanswered } from "../client/api-error";
import type { Action } from "../client/area";
import { invite } from "../client/invitation";
import { keyedWrite } from "../client/keyed-writes";
import { addOutsideStep, checkOutsideSteps } from "../client/outside-steps";
import { bindings } from "../client/payout-bindings";
import { refresh } from "../client/remote";
import { readAnew } from "../client/synchronise";
import { writeOrCheck } from "../client/unkeyed-writes";
import { byId } from "../common/dom";
import { closeDialog } from "../shell/dialog";
import { dataUrlOf, shrinkPicture } from "../shell/pictures";
import { markPlace } from "../shell/place";
import { showToast } from "../shell/toast";
import { payoutAccount } from "./payout-accounts";
import { captcha, newPhoneProof } from "./personal-forms";
import { personalPage, readIdentity } from "./personal-screen";

/** What users change about themselves. */
export const personalActions: Action[] = [
  { control: '[data-personal-dialog="save-nickname"]', run: saveNickname },
  { control: "#personalAvatarUpload", on: "change", run: (picker) => saveAvatar(picker as HTMLInputElement) },
  { control: '[data-personal-action="send-code"]', run: sendCode },
  { control: '[data-personal-action="save-phone"]', run: changePhone },
  { control: '[data-personal-action="save-alipay"]', run: saveAlipay },
  { control: '[data-personal-action="real-name"]', run: verifyRealName },
  { control: '[data-personal-action="bind-inviter"]', run: bindInviter },
  { control: '[data-personal-action="invite-risk-appeal"]', run: appealDeviceCase },
];

/**
 * Surrounding blanks are gone before any length or pattern is checked, so a field of blanks counts
 * as empty.
 */
export const textOf = (id: string) => byId<HTMLInputElement>(id).value.trim();

/** The signed-in user names themselves in other places too. */
export const readPerson = () => refresh({ read: syncOwnUser }, profile);

async function saveNickname() {
  // Length is counted in UTF-16 units, so one emoji may take two or more of the permitted
  // characters.
  const displayName = textOf("personalNicknameInput");
  if (displayName.length < SHORTEST_NICKNAME || displayName.length > LONGEST_NICKNAME)
    return showToast(NICKNAME_LENGTH_FAULT);
  // Taken before the write, because the user may go elsewhere while it runs. The dialog is then
  // closed just if the place is still the same.
  const isStillHere = markPlace();
  await changeProfile({ displayName }, ({ displayName: name }) => name === displayName);
  if (isStillHere()) closeDialog("personalDialog");
  // Not awaited: the nickname is already saved, and the toast need not wait for the other places
  // that show it.
  void readPerson();
  showToast("昵称已保存到真实账号");
}

async function saveAvatar(picker: HTMLInputElement) {
  // A picker left without a choice has no first file, and then nothing is sent.
  const [picture] = picker.files ?? [];
  if (!picture) return;
  const avatarUrl = await dataUrlOf(await shrinkPicture(picture));
  // The address in the profile need not equal the data URL that was sent, so a change is
  // recognised by its difference from the earlier one. If no profile had been read, there is
  // nothing to compare with, and the test stays false. An empty earlier address does count.
  const before = profile.value?.avatarUrl;
  await changeProfile({ avatarUrl }, (now) => before !== undefined && now.avatarUrl !== before);
  showToast("头像已保存到真实账号");
}

/**
 * Saves part of the profile and puts the profile from the reply into the shared remote. The
 * callers' isChanged tells from a profile whether their change arrived; it is not asked while
 * there is no profile.
 */
function changeProfile(body: Body<typeof ChangeProfile>, isChanged: (now: Profile) => boolean) {
  const write = api("PATCH /profile", { body }).then((changed) => profile.set(changed.profile));
  return writeOrCheck(write, profile, () => profile.value !== null && isChanged(profile.value));
}

async function sendCode() {
  const phone = textOf("personalPhoneInput");
  const captchaField = byId<HTMLInputElement>("personalPhoneCaptchaCode");
  const captchaCode = captchaField.value.trim();
  if (!isPhone(phone) || !captchaCode) return showToast("请先填写新手机号和图形验证码");
  // Empties the field along with the picture, as the typed characters belong to the old one.
  function replaceCaptcha() {
    captchaField.value = "";
    captcha.forget();
    void refresh(captcha);
  }
  await newPhoneProof
    .send({ phone, captchaId: captcha.value?.captchaId ?? "", captchaCode })
    .catch((error) => {
      // Without an answer the captcha stays: with the same one, the next press learns of an SMS that was sent.
      if (!isUnanswered(error)) replaceCaptcha();
      // Thrown on so that the lines below are skipped: otherwise a failed request would end with
      // the toast that a code was sent.
      throw error;
    });
  replaceCaptcha();
  showToast("短信验证码已发送");
}

async function changePhone() {
  const phone = textOf("personalPhoneInput");
  const smsCode = textOf("personalPhoneCode");
  if (!isPhone(phone) || !smsCode) return showToast("请填写正确手机号和短信验证码");
  const isStillHere = markPlace();
  // Both masks are fixed before the write, since the profile may be replaced while it runs.
  const [before, phoneMasked] = [profile.value?.phoneMasked, maskAccount(phone)];
  // Old and new number may look alike once they are masked. Then a change whose reply was lost is told as failed, and
  // a second press finds out.
  const isChanged = () => before !== phoneMasked && profile.value?.phoneMasked === phoneMasked;
  await newPhoneProof.use(phone, smsCode, (smsVerificationToken) =>
    writeOrCheck(api("POST /profile/phone", { body: { phone, smsVerificationToken } }), profile, isChanged),
  );
  // Reached after success alone. A failure above leaves the proof in place for another press.
  newPhoneProof.forget();
  // Shows the new number at once, without waiting for readPerson below.
  if (profile.value) profile.set({ ...profile.value, phoneMasked });
  if (isStillHere()) personalPage.back();
  void readPerson();
  showToast("手机号已安全更换");
}

/** A field that cut a long account short would send the money to somebody else: it is refused instead. */
function alipayFault(account: string, whenMalformed: string): string {
  if (account.length > LONGEST_ALIPAY_ACCOUNT) return `支付宝账号不能超过${LONGEST_ALIPAY_ACCOUNT}个字符`;
  // Accepts eleven digits beginning with 1, or a mail address with a dot somewhere after the @.
  // Ten digits are refused, and so is an address with a blank in it. The empty string means no
  // fault.
  return /^(1\d{10}|[^\s@]+@[^\s@]+\.[^\s@]+)$/.test(account) ? "" : whenMalformed;
}

async function saveAlipay() {
  const account = textOf("personalAlipayInput");
  const fault = alipayFault(account, "请输入有效账户信息");
  if (fault) return showToast(fault);
  const isStillHere = markPlace();
  // False when the accounts were never read, for then an old account could pass for a new one. An
  // empty set is still truthy, so a user without accounts is covered.
  const known = bindings.isRead && new Set(bindings.value.map(({ id }) => id));
  // The new account takes the place of the old Alipay one, and the other kinds stay. A reply
  // without a binding leads to reading the list again.
  const write = api("PUT /profile/bindings/alipay", { body: { account } }).then(({ binding }) =>
    binding
      ? bindings.set([binding, ...bindings.value.filter(({ type }) => type !== "alipay")])
      : refresh(bindings),
  );
  // Recognises the new account by its id: with 7 known before, an Alipay row with id 9 proves the
  // change, while row 7 alone does not.
  const isBound = () => known && bindings.value.some(({ id, type }) => type === "alipay" && !known.has(id));
  await writeOrCheck(write, bindings, isBound);
  if (isStillHere()) personalPage.back();
  showToast("账户资料已提交，等待平台核验");
}

/** Name and number stand in the fields and nowhere else on the device. */
async function verifyRealName() {
  const name = textOf("personalRealNameInput");
  // A small x at the end is made large, as the pattern below accepts just the large one.
  const idNumber = textOf("personalIdNumberInput").toUpperCase();
  const alipayAccount = textOf("personalIdentityAlipayInput");
  if (name.length < 2 || name.length > 40) return showToast("请填写本人真实姓名");
  // Checks the form, 17 digits and then a digit or X. Whether the last character fits the others
  // is not calculated here.
  if (!/^\d{17}[\dX]$/.test(idNumber)) return showToast("请填写正确的18位身份证号");
  const fault = alipayFault(alipayAccount, "请输入本人支付宝手机号或邮箱");
  if (fault) return showToast(fault);
  // The scope holds all three entries, so it differs as soon as one of them is corrected.
  const { verification } = await keyedWrite(
    { prefix: "real-name", scope: ["own", name, idNumber, alipayAccount], name: "实名资料提交" },
    (idempotencyKey) =>
      api("POST /profile/real-name", { body: { name, idNumber, alipayAccount, idempotencyKey } }),
  );
  if (!verification || (verification.status === "pending" && !verification.id))
    throw new Error("实名认证服务未返回可追踪申请");
  // Needs the id that the check above demands of a pending result. The other outcomes are final
  // and may come without one, as the reply that basic-server.ts puts together for a verified user
  // does.
  if (verification.status === "pending") {
    addOutsideStep({ kind: "real-name", verificationId: verification.id, expectsAlipay: true });
  }
  // Clears the reason too, or the refusal of an earlier attempt would stand beside the new status.
  if (profile.value)
    profile.set({ ...profile.value, realNameStatus: verification.status, realNameReason: "" });
  // With the identity, the Alipay account was bound too, so the known accounts are out of date.
  if (verification.status === "verified") bindings.forget();
  showToast(outcomes[verification.status]);
  // Reads everything, because the page beneath may have asked for it, as the daily missions do.
  void readAnew();
}

const outcomes = {
  verified: "实名认证已通过",
  pending: "实名认证正在处理，请稍后刷新",
  rejected: "姓名与身份证号核验未通过，请检查后重试",
  failed: "实名认证服务暂时不可用，请稍后重试",
};

/** A check that the provider has not decided at once is learned later. */
export function followVerifications() {
  // Returning null leaves the step undecided; returning a function settles it and gives the toast
  // to show.
  checkOutsideSteps("real-name", async ({ expectsAlipay }) => {
    // Must come first, as the two lines below judge by the values it brings.
    await readIdentity();
    const status = profile.value?.realNameStatus;
    // payoutAccount gives a name even where there is no account, so the missing type is what
    // tells.
    const isBound = !expectsAlipay || payoutAccount("alipay").type !== undefined;
    if (status === "verified" && isBound) return () => showToast("实名认证已由服务端确认");
    if (status === "rejected" || status === "failed")
      return () => showToast("实名认证未通过，请查看服务端状态");
    return null;
  });
}

async function bindInviter() {
  const inviterPublicId = textOf("personalInviterInput");
  // The number stays a string, which keeps leading zeros.
  if (!/^\d{6}$/.test(inviterPublicId)) return showToast("请输入6位邀请人用户号");
  // The toast goes by this reply and not by the invite remote, whose new reading is not awaited.
  const { relationStatus, reasonCode } = await api("POST /invites/bind", { body: { inviterPublicId } });
  void refresh(invite);
  if (relationStatus === "bound") showToast("邀请关系已保存");
  else if (reasonCode === "DUPLICATE_REGISTRATION_DEVICE")
    showToast("检测到设备重复，当前邀请人为官方，可提交申诉");
  else showToast("邀请关系尚未建立，请查看当前状态");
}

async function appealDeviceCase() {
  const riskCaseId = invite.value?.invitation.riskCaseId;
  // A cancelled prompt gives null, which ends below without a word, just like an empty reason. A
  // reason that is too short gets a toast.
  const reason = prompt(`请说明设备重复申诉原因（不少于${SHORTEST_APPEAL}个字）`, "")?.trim();
  if (!reason || !riskCaseId) return;
  if (reason.length < SHORTEST_APPEAL) return showToast(`申诉原因不少于${SHORTEST_APPEAL}个字`);
  await keyedWrite(
    { prefix: "invite-risk-appeal", scope: [riskCaseId, reason], name: "申诉提交" },
    (idempotencyKey) =>
      api("POST /invites/risk-cases/:riskCaseId/appeal", { riskCaseId, body: { reason, idempotencyKey } }),
  );
  void refresh(invite);
  showToast("申诉已提交，等待人工核验");
}
