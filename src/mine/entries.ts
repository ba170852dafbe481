import { showToast } from "../shell/toast";
import { openServiceScreen } from "./service-page";
import { openWalletPage } from "./wallet-screen";

/** Opens a page. `returnTo` brings the user back to where the way began. */
type Open = (returnTo?: () => void) => unknown;

/** What the entries of the Mine tab open, and the pages of the personal area to which the wallet leads. */
const entries: Partial<Record<string, Open>> = {
  "income-wallet": () => openWalletPage("income"),
  "bounty-wallet": () => openWalletPage("bounty"),
  messages: () => openServiceScreen("notifications"),
};

export function openEntry(key: string, returnTo?: () => void) {
  const open = entries[key];
  if (open) open(returnTo);
  else showToast("该功能即将开放，敬请期待");
}
