/*
 * Maps each mode of the console to the function that opens its page, and connects the navigation
 * and refresh controls to that map. Both go through `openMode`, so refreshing means opening the
 * current mode again from its entry here. Because the map is a full `Record`, adding a mode
 * without a page does not compile.
 */
import { benefitsPage } from "./catalog/benefits-page";
import { productsPage } from "./catalog/products-page";
import { contentPage } from "./content/content-page";
import { financePage } from "./finance/finance-page";
import { onConsole } from "./frame/console";
import { type Mode, modes } from "./frame/modes";
import { shownMode } from "./frame/page";
import { inventoryPage } from "./holdings/inventory-page";
import { overviewPage } from "./overview/overview-page";
import { openQueues } from "./queues/queues-page";
import { supportPage } from "./support/support-page";
import { auditPage } from "./system/audit-page";
import { configurationPage } from "./system/configuration-page";
import { healthPage } from "./system/health-page";
import { tasksPage } from "./tasks/tasks-page";
import { usersPage } from "./users/users-page";

/** Where the sidebar and 刷新数据 lead */
const pages: Record<Mode, () => void> = {
  // The period is given explicitly, so coming here, also by refreshing, leads back to 7 days
  // whichever period was chosen before.
  overview: () => overviewPage.open({ days: 7 }),
  users: () => usersPage.open(),
  tasks: () => tasksPage.open(),
  // This mode and `compliance` share one opener and differ only in the name they pass.
  appeals: () => openQueues("appeals"),
  compliance: () => openQueues("compliance"),
  finance: () => financePage.open(),
  products: () => productsPage.open(),
  benefits: () => benefitsPage.open(),
  inventory: () => inventoryPage.open(),
  content: () => contentPage.open(),
  support: () => supportPage.open(),
  system: () => healthPage.open(),
  configuration: () => configurationPage.open(),
  audit: () => auditPage.open(),
};

export function startNavigation() {
  onConsole("click", "[data-admin-tab]", ({ dataset }) => openMode(dataset.adminTab));
  onConsole("click", "[data-admin-refresh]", () => openMode(shownMode()));
}

const isMode = (key: string): key is Mode => key in modes;

/**
 * Without a key the overview opens. A key that is not a mode does nothing, and the page on screen
 * stays.
 */
export function openMode(key = "overview") {
  if (isMode(key)) pages[key]();
}
