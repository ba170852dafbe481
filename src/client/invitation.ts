import { paysToWechat } from "./account";
import { api } from "./api";
import { homeConfig } from "./home-config";
import { remote } from "./remote";

/** Who has invited the user, and whom the user has. The server first books what invitations have earned since. */
export const invite = remote(async () => {
  if (paysForFriends()) await api("POST /invites/reconcile", { body: {} }).catch(() => {});
  return api("GET /invites/mine");
}, null);

/**
 * Whether what friends do from now on earns anything. What they have earned before can be claimed all the same. The first
 * is known before anybody signs in; the second is all that some servers tell.
 */
export const paysForFriends = () =>
  homeConfig.value?.inviteRewardsEnabled !== false &&
  invite.value?.programConfiguration.configuration.enabled !== false;

/** What proves somebody's WeChat: "绑定微信并成功提现一次". Where WeChat is paid, the money has to go there. */
export const wechatProof = () => `绑定微信并成功提现${paysToWechat() ? "到微信" : ""}一次`;
