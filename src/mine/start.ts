/*
 * Starts the Mine tab and what it leads to: the personal page, wallet, service page and message
 * center, in that order.
 */
import { startMessageCenter } from "../chat/message-center";
import { startPersonalPage } from "../personal/personal-screen";
import { startServicePage } from "../shell/service-page";
import { startWallet } from "../wallet/wallet-screen";
import { startMineTab } from "./mine-screen";

export function startMine() {
  startMineTab();
  startPersonalPage();
  startWallet();
  startServicePage();
  startMessageCenter();
}
