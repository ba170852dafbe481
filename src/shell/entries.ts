import { openApplicationsPage } from "../applications/applications-screen";
import { ownUserId } from "../backend/account";
import type { Action } from "../backend/actions";
import { openStore } from "../discover/store-screen";
import { openPersonalPage, openRealName } from "../personal/personal-screen";
import { openWalletPage } from "../wallet/wallet-screen";
import { openServiceScreen } from "./service-page";
import { showToast } from "./toast";

/** Opens a page. `returnTo` brings the user back to where the way began. */
type Open = (returnTo?: () => void) => unknown;

/** What the entries of the Mine tab open, and the pages of the personal area to which the wallet leads. */
const entries: Partial<Record<string, Open>> = {
  profile: () => openPersonalPage(),
  applications: () => openApplicationsPage(),
  "my-store": () => openStore(ownUserId()),
  "income-wallet": () => openWalletPage("income"),
  "bounty-wallet": () => openWalletPage("bounty"),
  messages: () => openServiceScreen("notifications"),
  favorites: () => openServiceScreen("favorites"),
  "real-name": openRealName,
  "bind-alipay": () => openPersonalPage("alipay"),
  "bind-wechat": () => openPersonalPage("wechat"),
};

/** Ways outside the Mine tab whose pages are still to come */
const waysToCome = [
  "[data-publish-entry]",
  "#hallDailyBenefit",
  '[data-pending-center="reviews"]',
  "[data-phase6-security-open]",
].join();

export const entryActions: Action[] = [
  { control: "[data-mine-action]", run: ({ dataset }) => openEntry(dataset.mineAction ?? "") },
  { control: waysToCome, run: tellItIsToCome },
];

export function openEntry(key: string, returnTo?: () => void) {
  const open = entries[key];
  return open ? open(returnTo) : tellItIsToCome();
}

function tellItIsToCome() {
  showToast("该功能即将开放，敬请期待");
}
