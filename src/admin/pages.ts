import { html } from "../common/markup";
import { benefitsPage } from "./catalog/benefits-page";
import { productsPage } from "./catalog/products-page";
import { contentPage } from "./content/content-page";
import { financePage } from "./finance/finance-page";
import { onConsole } from "./frame/console";
import { type Mode, modes } from "./frame/modes";
import { consolePage, shownMode } from "./frame/page";
import { inventoryPage } from "./holdings/inventory-page";
import { supportPage } from "./support/support-page";
import { auditPage } from "./system/audit-page";
import { configurationPage } from "./system/configuration-page";
import { healthPage } from "./system/health-page";

/** Where the sidebar and 刷新数据 lead */
const pages: Partial<Record<Mode, () => void>> = {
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

export function openMode(key = "overview") {
  if (isMode(key)) (pages[key] ?? placeholder(key).open)();
}

function placeholder(mode: Mode) {
  return consolePage({
    mode,
    label: modes[mode][0],
    first: {},
    ask: async () => true,
    draw: () =>
      html`<p class="kvl-admin-card empty"><b>${modes[mode][0]}数据接口接入中</b>本页框架已就位；在后端提供真实管理接口前，不会显示模拟数据或伪造成功状态。</p>`,
  });
}
