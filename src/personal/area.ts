/*
 * Joins the personal pages to the app: what to start, which actions and entries they offer, and
 * what to read, forget and hand to the host. The entries lead to one personal page, opened plainly
 * or at a named part, except for the real-name check.
 */
import "./basic-server";
import "./personal.css";
import type { Area } from "../client/area";
import { bindings } from "../client/payout-bindings";
import { refresh } from "../client/remote";
import { followVerifications, personalActions } from "./personal-actions";
import { newPhoneProof } from "./personal-forms";
import {
  openPersonalPage,
  openRealName,
  personalPage,
  readIdentity,
  startPersonalPage,
} from "./personal-screen";
import { startWechatLink, wechatActions } from "./wechat-actions";

/** Name, picture, phone, identity and payout accounts. */
export const personal: Area = {
  start() {
    startPersonalPage();
    startWechatLink();
    followVerifications();
  },
  actions: [...personalActions, ...wechatActions],
  entries: {
    // Drops the argument that entries receive, so the page opens without a named part.
    profile: () => openPersonalPage(),
    "real-name": ({ returnTo }) => openRealName(returnTo),
    "device-case": () => openPersonalPage("inviter"),
    "bind-alipay": () => openPersonalPage("alipay"),
    "bind-wechat": () => openPersonalPage("wechat"),
  },
  // A check that is decided shows while the user waits for it.
  readNews: async () => personalPage.shown() && readIdentity(),
  read: () => refresh(bindings),
  forget: newPhoneProof.forget,
  // A function, so the host gets the bindings as they are when it asks.
  hostState: () => ({ bindings: bindings.value }),
};
