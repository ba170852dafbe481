import { startMessageCenter } from "./message-center";
import { startMineTab } from "./mine-screen";
import { startPersonalPage } from "./personal-screen";
import { startServicePage } from "./service-page";
import { startWallet } from "./wallet-screen";

export function startMine() {
  startMineTab();
  startPersonalPage();
  startWallet();
  startServicePage();
  startMessageCenter();
}
