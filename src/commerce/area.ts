/*
 * Joins memberships and packs to the rest of the client through one `Area`, whose members others
 * call at start, on a press, on an entry or from a host. Entries and host calls both lead into
 * `openCommercePage`, which chooses the view from its mode. The import of `./basic-server` without
 * names counts too: loading it registers the supplements for the server's replies.
 */
import "./basic-server";
import "./commerce.css";
import type { OwnTask } from "../../contract/tasks";
import { chinaDay } from "../../rules/china-time";
import { ownCommerce } from "../client/account";
import type { Area } from "../client/area";
import { serverNow } from "../common/server-time";
import { confirmShown } from "../shell/dialog";
import { currentTab } from "../shell/tabs";
import { commercePage, openCommercePage, startCommercePage } from "./commerce-screen";
import { readsForHosts } from "./for-hosts";
import type { PackKind } from "./holdings";
import { chosen, forgetChoices, products } from "./offers";
import { followPurchases } from "./purchases";
import { askForUse } from "./use-dialog";

/** Memberships, and the packs with which tasks are refreshed and pinned. */
export const commerce: Area = {
  start() {
    startCommercePage();
    followPurchases();
  },
  actions: ["membership", "buy", "use-task"].map((name) => ({
    control: `[data-commerce-dialog="${name}"]`,
    run: confirmShown,
  })),
  entries: {
    membership: () => openCommercePage("membership"),
    "yearly-membership"() {
      // Chosen before the page opens, so that the plan is already marked when the view is drawn.
      chosen.plan = "yearly";
      openCommercePage("membership");
    },
    "refresh-pack": () => openCommercePage("refresh"),
    "top-pack": () => openCommercePage("top"),
  },
  // Hosts read the packs without opening their page.
  read: () => products.read().catch(() => {}),
  // Plans use stock while nobody presses anything, and free refreshes come back at China's midnight.
  async readNews() {
    // Before the first read there is no date, which differs from every day, so the stock is then
    // read on whatever tab the user is.
    const isAnotherDay = ownCommerce.value?.dailyBenefits.date !== chinaDay(new Date(serverNow()));
    if (isAnotherDay || currentTab() === "mine" || commercePage.shown()) await ownCommerce.read();
  },
  forget: forgetChoices,
  host: {
    ...readsForHosts,
    openCommercePage,
    // The page comes first: `openCommercePage` closes `commerceDialog`, and would take away a
    // question that was already shown there.
    korvelOpenCommerceTaskUseConfirm(kind: PackKind, task: OwnTask) {
      openCommercePage(kind);
      askForUse(kind, task);
    },
  },
  hostState: () => ({ products: products.value }),
};
