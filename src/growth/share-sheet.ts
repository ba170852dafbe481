/*
 * Runs the sheet for sharing an invitation, either as a poster to save or as a link to copy.
 * `startShareSheet` ties drawing and clicks to the sheet, and `openShareSheet` shows it with the
 * poster in front. The tab is kept in `shownTab`, while link and code are looked up in the
 * invitation state whenever they are needed. Saving makes a picture through `posterPicture`; the
 * preview on the sheet is separate markup with the same code and link.
 */
import { saveFile } from "../client/files";
import { invite } from "../client/invitation";
import { isWebView } from "../client/web-view";
import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { copyText } from "../shell/copy";
import { closesBy, openLayer } from "../shell/layers";
import { whenRead } from "../shell/lists";
import { openPicture } from "../shell/picture-viewer";
import { dataUrlOf } from "../shell/pictures";
import { drawsItself, redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { inviteCode } from "./invitations";
import { glyph } from "./parts";
import { posterPicture, posterTexts } from "./poster";
import { fitsQrCode, qrDataUrl } from "./qr-code";

/** Where every invitation begins: a poster to save, or a link to copy. */
export function startShareSheet() {
  drawsItself(sheet(), () => draw(byId("inviteShareCard"), content()));
  closesBy(sheet(), "[data-invite-share-close]");
  onInside(sheet(), "click", "[data-invite-share-tab]", ({ dataset }) => {
    // Any value but "link" counts as the poster, so `shownTab` cannot leave its two values.
    shownTab = dataset.inviteShareTab === "link" ? "link" : "poster";
    redraw();
  });
  // The link is looked up at the click; when the handler is attached, the invitation state may not
  // have arrived yet.
  onInside(sheet(), "click", "[data-invite-share-copy]", () => copyText(link(), "邀请链接已复制"));
  onInside(sheet(), "click", "[data-invite-share-save]", savePoster);
}

/**
 * The tab goes back to the poster before the layer opens, whichever was left last time.
 */
export function openShareSheet() {
  shownTab = "poster";
  openLayer(sheet());
}

type Tab = "poster" | "link";
let shownTab: Tab = "poster";

const sheet = () => byId("inviteShareModal");
const link = () => invite.value?.inviteUrl ?? "";

async function savePoster() {
  // Kept over the wait below, so that the poster and its file name carry the same code.
  const code = inviteCode();
  // A rejection becomes null, so a failed drawing ends in the message below and no file is saved.
  const picture = await posterPicture(code, link()).catch(() => null);
  if (!picture) return showToast("海报生成失败，请稍后重试");
  saveFile(picture, `榕帆集邀请海报-${code}.png`);
  // In a web view the picture is opened as well, to be saved by a long press, and the message that
  // it has been saved is left out.
  if (isWebView()) return openPicture(await dataUrlOf(picture), "长按图片保存");
  showToast("邀请海报已保存");
}

function content() {
  return html`<header class="head">${[
    html`<span><small>邀请好友</small><h2 id="inviteShareTitle">分享专属邀请</h2></span>`,
    html`<button type="button" class="close" aria-label="关闭" data-invite-share-close>${icon("close")}</button>`,
  ]}</header>
${whenRead(invite, waysToShare)}`;
}

function waysToShare() {
  const tab = (name: Tab, label: string) =>
    html`<button type="button" class="${name === shownTab && "on"}" aria-pressed="${String(name === shownTab)}" data-invite-share-tab="${name}">${label}</button>`;
  // Both panels are in the markup whichever tab is chosen, and the `hidden` class covers the other
  // one. The save button goes with the poster, while the button for copying the link stays on both
  // tabs.
  const isPoster = shownTab === "poster";
  return html`<nav class="tabs" aria-label="邀请方式">${tab("poster", "海报邀请")}${tab("link", "链接邀请")}</nav>
<div class="stack ${!isPoster && "hidden"}" tabindex="0" data-invite-share-panel="poster">${posterPreview()}<small>保存海报后发送给好友，或直接复制专属邀请链接。</small></div>
<div class="stack ${isPoster && "hidden"}" data-invite-share-panel="link">
  <div class="summary middle">${glyph("链")}<div><h3>专属邀请链接</h3><small>好友通过此链接进入并填写邀请码，即可建立邀请关系。</small></div></div>
  <label class="field">邀请链接<input id="inviteShareLink" readonly value="${link()}"></label>
  <p class="row boxed"><span>邀请码</span><strong data-invite-share-code>${inviteCode()}</strong></p>
</div>
<footer class="actions even">${[
    html`<button type="button" class="btn ${!isPoster && "hidden"}" data-invite-share-save>保存海报</button>`,
    html`<button type="button" class="btn primary" data-invite-share-copy>复制邀请链接</button>`,
  ]}</footer>`;
}

/**
 * The QR code is drawn only if the link fits: 84 bytes pass, 85 do not. Without that check
 * `qrDataUrl` would throw on a longer link, and the drawing of the sheet would fail with it. Such
 * a poster still shows the invitation code.
 */
function posterPreview() {
  const { slogan, kicker, headline, chips, codeHint } = posterTexts;
  return html`<div class="growth-poster">
  <header class="summary middle">${glyph("榕")}<div><b>榕帆集</b><small>${slogan}</small></div></header>
  <div><small>${kicker}</small>${headline.map((line) => html`<strong>${line}</strong>`)}</div>
  <p class="tags">${chips().map((chip) => html`<i class="pill">${chip}</i>`)}<span aria-hidden="true"><i>¥</i><i>+</i><i>¥</i></span></p>
  <footer>
    <p><small>我的邀请码</small><strong data-invite-share-code>${inviteCode()}</strong><small>${codeHint}</small></p>
    ${fitsQrCode(link()) && html`<figure><img src="${qrDataUrl(link())}" alt="专属邀请二维码" width="120" height="120" data-invite-share-qr><figcaption>扫码注册</figcaption></figure>`}
  </footer>
</div>`;
}
