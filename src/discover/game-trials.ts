/*
 * Shows a page for each of two game trial portals and opens the game hall of the connected one.
 * The pages open on an event from the discover screen that names the portal. One portal reads its
 * connection from the server, and the drawing turns on whether that gave a value; the other is
 * always drawn as not connected. launchGameHall works apart from the pages and fetches its address
 * at the time of the press.
 */
import { yuanText } from "../../rules/money";
import { api } from "../client/api";
import { openBlankWindow, trustedAddress } from "../client/payments";
import { remote } from "../client/remote";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { openService } from "../shell/service-page";

const portals = [
  {
    id: "provider-a",
    title: "趣玩试玩",
    eyebrow: "GAME TRIAL · A",
    copy: "轻松试玩，完成任务领收益",
    tone: "warm",
  },
  {
    id: "provider-b",
    title: "精选试玩",
    eyebrow: "GAME TRIAL · B",
    copy: "热门新游，试玩进度可追踪",
    tone: "blue",
  },
];

interface Connection {
  /**
   * incomeText is ready to show after a ¥ sign, and is "--" when the income could not be read.
   */
  name: string;
  incomeText: string;
}

/** Only one of the two is known to servers. */
const connection = remote(async (): Promise<Connection | null> => {
  const { items } = await api("GET /game-trials/providers");
  const provider = items.find(({ id }) => id === "provider-a");
  // A provider that is missing or not ready counts as no connection, and the income is not asked
  // for.
  if (!provider?.runtimeReady) return null;
  // The second handler catches a failure of the income request alone, so the portal still shows as
  // connected, with "--" for the sum.
  const incomeText = await api("GET /game-trials/mine").then(
    ({ monthIncomeCents }) => yuanText(monthIncomeCents),
    () => "--",
  );
  return { name: provider.name || "合作试玩公司", incomeText };
}, null);

export function startGameTrials() {
  document.addEventListener("kvl:discover-trial", (event) => {
    // An event without a known provider id finds no portal, and no page opens.
    const portal = portals.find(({ id }) => event instanceof CustomEvent && id === event.detail?.providerId);
    if (!portal) return;
    const isKnown = portal.id === "provider-a";
    openService({
      kind: `game-trial:${portal.id}`,
      title: portal.title,
      // The value is looked up at each drawing. It is null until the reading is done, so the page
      // first appears as not connected.
      draw: () => drawPortal(portal, isKnown ? connection.value : null),
      ...(isKnown && { read: connection.read }),
    });
  });
}

export async function launchGameHall() {
  // The window is opened before the request, because browsers tend to block one that is opened
  // after a wait, when the press no longer counts.
  const hall = openBlankWindow();
  try {
    const address = trustedAddress(
      (await api("POST /game-trials/launch", { body: {} })).launchUrl,
      "试玩平台",
    );
    // replace keeps the blank page out of the new window's history. If no window could be opened,
    // the present page goes to the address instead.
    if (hall) hall.location.replace(address);
    else location.assign(address);
  } catch (error) {
    // Without this a failed launch would leave an empty window behind. The error still goes on to
    // the caller.
    hall?.close();
    throw error;
  }
}

function drawPortal(
  { eyebrow, title, copy, tone }: (typeof portals)[number],
  connected: Connection | null,
): Markup {
  const item = (mark: string, name: string, text: string) =>
    html`<i class="glyph" aria-hidden="true">${mark}</i><span><b>${name}</b><small>${text}</small></span>`;
  const state = connected
    ? `已连接${connected.name}，本月游戏收入 ¥${connected.incomeText}`
    : "接入对应试玩公司 API 后，这里将读取该公司的真实游戏任务、试玩进度与奖励。";
  return html`<header class="card trial-hero ${tone}"><small>${eyebrow}</small><h2>${title}</h2><p>${copy}</p></header>
<section class="card summary"><div><h3>游戏试玩服务</h3><p class="fine">${state}</p></div><i class="pill ${connected && "ok"}">${connected ? "已接入" : "接口待接入"}</i></section>
<section class="card rows">
  ${
    connected
      ? html`<button type="button" class="row" data-game-trial-launch>${item("游", "游戏任务", "进入合作试玩公司的真实游戏大厅")}${icon("next", "small")}</button>`
      : html`<p class="row">${item("游", "游戏任务", "展示该公司当前可参与的试玩任务")}</p>`
  }
  <p class="row">${item("进", "试玩进度", "同步用户在第三方平台的任务进度")}</p>
  <p class="row">${item("奖", "奖励记录", connected ? `本月已确认到账 ¥${connected.incomeText}` : "按接口结果记录奖励状态与到账信息")}</p>
</section>`;
}
