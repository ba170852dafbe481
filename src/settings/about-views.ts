/*
 * Opens two plain information pages, one about the product and one about its version. Both hand
 * readOperator to the page as their read step, because part of what they draw comes from the
 * operator module: the note at the foot of the first, and the choice of rows in the second.
 */
import { html } from "../common/markup";
import { openService } from "../shell/service-page";
import { isPublicSite, operatorNote, readOperator } from "../sign-in/operator";
import { hero } from "./parts";

export const VERSION = "2026.08.28";

export const openAbout = () =>
  openService({ kind: "settings-about", title: "关于榕帆集", draw: about, read: readOperator });
export const openVersion = () =>
  openService({ kind: "settings-version", title: "版本信息", draw: version, read: readOperator });

function about() {
  return html`${hero("info", "榕帆集", "让任务发布、任务报名和订单处理都留在清晰可追溯的平台流程内")}
<section class="card settings-product">
  <i class="glyph" aria-hidden="true">榕</i>
  <h2>榕帆集任务服务平台</h2>
  <p class="fine">提供任务发布、报名、站内沟通、订单审核与争议处理服务。</p>
  <div class="stats boxed"><p><b>站内</b><small>沟通留痕</small></p><p><b>真实</b><small>凭证审核</small></p><p><b>安全</b><small>拒绝私下交易</small></p></div>
</section>
<p class="note">遇到私下转账、索要验证码、共享屏幕或敏感账号要求，请立即停止并通过任务入口举报。</p>
${operatorNote()}`;
}

function version() {
  // Asked at each draw and not kept from loading time, so a redraw follows a changed answer. On
  // the public site only the row on updating remains; elsewhere the status and release rows stand
  // around it.
  const isPublic = isPublicSite();
  const row = (label: string, note: string, value: string) =>
    html`<div class="row"><span><b>${label}</b><small>${note}</small></span><b>${value}</b></div>`;
  return html`<section class="card settings-product">
  <i class="glyph" aria-hidden="true">榕</i>
  <h2>榕帆集网页端</h2>
  <p class="fine">${isPublic ? "当前版本" : "当前用户端母版版本"}</p>
  <i class="pill">${VERSION}</i>
</section>
<section class="card rows">
  ${!isPublic && row("版本状态", "当前工作母版", "开发中")}
  ${row("更新方式", "网页端无需下载安装", "自动更新")}
  ${!isPublic && row("正式版本", "以正式发布与平台公告为准", "发布后生效")}
</section>`;
}
