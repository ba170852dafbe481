/*
 * Runs the personal page: which views it has, what they read, how presses open them and where the
 * way back leads. The views table joins the drawing functions to their remotes, and viewOf turns
 * an entry into what the page opens. startPersonalPage has to run once the page and dialog
 * elements exist, as it looks both up. Presses go through the controls table, while the writes are
 * kept in personal-actions.ts. Users sent here from another form return to it through
 * leaveForForm.
 */
import { profile } from "../client/account";
import { invite } from "../client/invitation";
import { bindings } from "../client/payout-bindings";
import { refresh } from "../client/remote";
import { byId, onInside } from "../common/dom";
import { statusMessage } from "../common/problem";
import { closeDialog, openDialog } from "../shell/dialog";
import { openEntry } from "../shell/entries";
import { readTogether } from "../shell/lists";
import { openPicker } from "../shell/pictures";
import { showToast } from "../shell/toast";
import { pageOfViews, type View } from "../shell/views";
import { waitingForm } from "../wallet/waiting-form";
import { returnToForm } from "../wallet/wallet-screen";
import { inviterView } from "./inviter-view";
import { alipayView, captcha, phoneView, realNameView, wechatView } from "./personal-forms";
import { avatarRules, nicknameDialog, personalOverview } from "./personal-overview";

export const personalPage = pageOfViews("personalPage");

/** Never fails. */
export const readIdentity = () => refresh(profile, bindings);

const readAccounts = () => readTogether(profile, bindings);

/**
 * The phone view has no read, since its captcha is loaded by the control that opens it. Leaving
 * the view forgets the captcha, so an old picture is not met on the next visit.
 */
const views = {
  overview: {
    title: "个人信息",
    draw: personalOverview,
    // The invitation is read here too, for the row that names the inviter.
    read: () => readTogether(profile, bindings, invite),
  },
  inviter: { title: "我的邀请人", draw: inviterView, read: invite.read },
  phone: { title: "修改手机号", draw: phoneView, left: () => captcha.forget() },
  wechat: { title: "微信绑定", draw: wechatView, read: readAccounts },
  alipay: { title: "支付宝绑定", draw: alipayView, read: readAccounts },
  payee: { title: "实名认证", draw: realNameView, read: readAccounts, takesBack: () => leaveForForm() },
};
type PersonalView = keyof typeof views;

const viewOf = (kind: PersonalView): View => ({ kind, ...views[kind] });

export function startPersonalPage() {
  personalPage.start();
  const page = byId("personalPage");
  // A name that is not in the table does nothing here. Names such as save-phone are listed in
  // personalActions instead.
  onInside(page, "click", "[data-personal-action]", ({ dataset }) =>
    controls[dataset.personalAction ?? ""]?.(),
  );
  onInside(page, "click", "[data-phase6-security-open]", () => openEntry("account-security"));
  onInside(byId("personalDialog"), "click", '[data-personal-dialog="choose-avatar"]', () => {
    // Opened within the press itself, because browsers want a user's action before they show a
    // file picker.
    openPicker("personalAvatarUpload");
    closeDialog("personalDialog");
  });
}

const controls: Partial<Record<string, () => unknown>> = {
  nickname: () => openDialog(nicknameDialog),
  avatar: () => openDialog(avatarRules),
  inviter: () => openPersonalPage("inviter"),
  // The view comes first, so that the picture or its failure has a place to appear.
  phone() {
    openPersonalPage("phone");
    loadCaptcha();
  },
  "refresh-captcha": loadCaptcha,
  wechat: () => openPersonalPage("wechat"),
  // Only a verified user can bind an Alipay account; others are led to the form that verifies them too.
  alipay: () => openPersonalPage(profile.value?.realNameStatus === "verified" ? "alipay" : "payee"),
  payee: () => openPersonalPage("payee"),
  // The same form, but a host finds only one control by each name.
  "complete-profile": () => openPersonalPage("payee"),
  "sync-real-name": () => readRealName().catch(tell),
  "finish-real-name": () => byId("personalPageBack").click(),
};

/** Every view lies one step from the overview. */
export function openPersonalPage(kind: PersonalView = "overview") {
  // Opened even when another view is wanted, so that the way back from that view ends at the
  // overview.
  personalPage.open(viewOf("overview"));
  if (kind !== "overview") personalPage.open(viewOf(kind));
}

/** Verifies the user and leads back to the form that asked for it, which stays as it was. */
export function openRealName(returnTo?: () => void) {
  // Closing first drops the views already open. The takesBack given below replaces the one from
  // the table, since it stands after the spread.
  personalPage.close();
  personalPage.open({ ...viewOf("payee"), takesBack: () => leaveForForm(returnTo) });
}

/**
 * Tells whether it took over the way back. The default also applies when openRealName was given no
 * target: a waiting wallet form is then returned to, and without one the answer is false.
 */
function leaveForForm(returnTo = waitingForm() ? returnToForm : undefined): boolean {
  if (!returnTo) return false;
  personalPage.close();
  returnTo();
  return true;
}

const tell = (error: unknown) => showToast(statusMessage(error));

function loadCaptcha() {
  captcha.read().catch(tell);
}

async function readRealName() {
  // A failed reading of the profile rejects and ends in the toast from tell. The accounts go
  // through refresh, which does not fail, so they cannot hide the identity result.
  await Promise.all([profile.read(), refresh(bindings)]);
  if (profile.value?.realNameStatus === "pending") showToast("认证结果尚未返回，请稍后再试");
}
