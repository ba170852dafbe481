import { profile } from "../backend/account";
import { bindings } from "../backend/payout-bindings";
import { refresh } from "../backend/remote";
import { byId, isShown, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { openEntry } from "../shell/entries";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { openPicker } from "../shell/pictures";
import { drawsItself, redrawNow } from "../shell/redraw";
import { isFormWaiting, returnToForm } from "../wallet/waiting-form";
import { invite } from "./invitation";
import { inviterView } from "./inviter-view";
import { alipayView, phoneView, realNameView, wechatView } from "./personal-forms";
import { avatarRules, nicknameDialog, overview } from "./personal-overview";

const views = {
  overview: { title: "个人信息", draw: overview },
  inviter: { title: "我的邀请人", draw: inviterView },
  phone: { title: "修改手机号", draw: phoneView },
  wechat: { title: "微信绑定", draw: wechatView },
  alipay: { title: "支付宝绑定", draw: alipayView },
  payee: { title: "实名认证", draw: realNameView },
};
type PersonalView = keyof typeof views;

let view: PersonalView = "overview";
/** Set while the user came for the real name only, from a form that waits behind this page. */
let leaveRealName: (() => void) | null = null;

export function startPersonalPage() {
  drawsItself(page(), drawPersonalPage);
  byId("personalPageBack").addEventListener("click", goBack);
  onInside(page(), "click", "[data-personal-action]", ({ dataset }) => {
    const action = dataset.personalAction as string;
    if (action === "nickname") openPersonalDialog(nicknameDialog());
    else if (action === "avatar") openPersonalDialog(avatarRules());
    else if (action === "finish-real-name") goBack();
    // An account for payouts needs a verified person.
    else if (action === "alipay") showPersonalView(isVerified() ? "alipay" : "payee");
    else if (action in views) showPersonalView(action as PersonalView);
  });
  onInside(dialog(), "click", '[data-personal-dialog="choose-avatar"]', () => {
    openPicker("personalAvatarUpload");
  });
  onInside(page(), "click", "[data-phase6-security-open]", () => openEntry("account-security"));
  closesBy(dialog(), "[data-personal-dialog]");
}

/**
 * Opens at once with what is known; the reply corrects it. The change of the phone begins with its control, which
 * also loads the picture to copy characters from.
 */
export function openPersonalPage(wanted: Exclude<PersonalView, "phone"> = "overview") {
  leaveRealName = null;
  // What was typed before, perhaps by another user, must not turn up again.
  draw(byId("personalPageBody"), html``);
  view = wanted;
  openLayer(page());
  byId("personalPageBody").scrollTop = 0;
  void refresh(profile, bindings, invite);
}

/** Verifies the user and leads back to the form that asked for it, which stays as it was. */
export function openRealName(returnTo: () => void = () => {}) {
  openPersonalPage("payee");
  leaveRealName = returnTo;
}

export const personalView = () => view;

export function showPersonalView(wanted: PersonalView) {
  view = wanted;
  redrawNow();
  byId("personalPageBody").scrollTop = 0;
}

function goBack() {
  const returnTo = view === "payee" && (leaveRealName ?? (isFormWaiting() && returnToForm));
  if (view !== "overview" && !returnTo) return showPersonalView("overview");
  closePersonalDialog();
  closeLayer(page());
  leaveRealName = null;
  if (returnTo) returnTo();
}

export function openPersonalDialog(content: Markup) {
  dialogContent = content;
  // Fields of an earlier dialog must not pass on what was typed in them.
  draw(byId("personalDialogCard"), html``);
  draw(byId("personalDialogCard"), content);
  openLayer(dialog());
}

let dialogContent: Markup | null = null;

export const showsPersonalDialog = (content: Markup | null) => isShown(dialog()) && dialogContent === content;

export function closePersonalDialog() {
  if (isShown(dialog())) closeLayer(dialog());
}

const page = () => byId("personalPage");
const dialog = () => byId("personalDialog");
const isVerified = () => profile.value?.realNameStatus === "verified";

function drawPersonalPage() {
  byId("personalPageTitle").textContent = views[view].title;
  draw(byId("personalPageBody"), views[view].draw());
}
