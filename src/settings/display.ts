import { readStored, store } from "../common/storage";
import { endDiscoverSearch } from "../discover/discover-screen";
import { redrawNow } from "../shell/redraw";
import { notify } from "../shell/toast";

const LARGE_FONT_KEY = "korvel-ui-large-font-v1";
const LARGE = "kvl-large-font";

const appClasses = () => (document.querySelector(".app") as HTMLElement).classList;

export const hasLargeFont = () => appClasses().contains(LARGE);

export function applyLargeFont() {
  appClasses().toggle(LARGE, readStored(LARGE_FONT_KEY) === "1");
}

export function switchLargeFont() {
  const isLarge = appClasses().toggle(LARGE);
  store(LARGE_FONT_KEY, isLarge ? "1" : "0");
  redrawNow();
  notify(isLarge ? "大号字体已开启" : "大号字体已关闭");
}

/** Only what is kept for display. Drafts and the sign-in lie elsewhere. */
export async function clearCache() {
  endDiscoverSearch();
  store("korvel-ui-scroll-v1", null, "sessionStorage");
  try {
    const own = (await caches.keys()).filter((name) => /korvel|workbox/i.test(name));
    await Promise.all(own.map((name) => caches.delete(name)));
  } catch {
    // A page without a secure address has no such store, and so nothing to clear.
  }
  notify("页面显示缓存已清理，账号和业务数据未受影响");
}
