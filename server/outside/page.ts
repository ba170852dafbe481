import { createHash } from "node:crypto";
import type { FastifyReply } from "fastify";
import { html, type Markup, type MarkupValue } from "../../rules/markup";

/** No other site may show a page of this server in a frame, where it could steal a press. */
export const FRAMES = "frame-ancestors 'self'";

/** What such a page says. Without controls of its own it leads back to the app. */
export type PageWords = [title: string, text: MarkupValue, controls?: Markup];

/** Sends a small page for the way to a provider and back. It stands on the app's origin, beside the user's token. */
export const sendPage = (reply: FastifyReply, [title, text, controls = wayBack]: PageWords) =>
  reply
    .type("text/html; charset=utf-8")
    .header("Content-Security-Policy", POLICY)
    .send(
      html`<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
body { display: grid; place-content: center; gap: 12px; min-height: 90vh; margin: 0 24px; background: #f7f5f2; color: #211b18; font: 15px/1.5 system-ui, sans-serif; text-align: center }
h1 { margin: 0; font-size: 28px }
p { margin: 0 0 12px; color: #6f655e }
form { display: grid; gap: 12px }
a, button, input { padding: 12px 32px; border: 0; border-radius: 12px; background: #fff; color: inherit; font: inherit; text-align: center; text-decoration: none }
.main { background: #c4411d; color: #fff; font-weight: 600 }
</style>
<h1>${title}</h1>
<p>${text}</p>
${controls}
</html>
`.text,
    );

/** Closes the window that the app has opened. Where the app itself came here, the link leads back. */
const CLOSE_WINDOW = "wayBack.onclick = function () { window.close() }";
const wayBack = html`<a class="main" id="wayBack" href="/">返回榕帆集</a><script>${CLOSE_WINDOW}</script>`;

const POLICY = [
  "default-src 'none'",
  `script-src 'sha256-${createHash("sha256").update(CLOSE_WINDOW).digest("base64")}'`,
  "style-src 'unsafe-inline'",
  "form-action 'self'",
  "base-uri 'none'",
  FRAMES,
].join("; ");
