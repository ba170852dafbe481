import { systemConfig } from "../client/account";
import { isWebView } from "../client/web-view";
import { html } from "../common/markup";

/** Who runs the platform, and its number in the register of websites. Where the server tells neither, nothing is shown. */
export const operator = () => systemConfig.value ?? { company: "", icpNumber: "" };

/** A site with an operator is no preview, and is no longer being developed. */
export const isPublicSite = () => operator().company !== "";

/** Never fails: what else a page says does not wait for it. */
export const readOperator = () => systemConfig.readOnce().catch(() => {});

/** The number comes first: who has a long name and many ways to be reached must not push it out of sight. */
export function operatorNote() {
  const { company, icpNumber } = operator();
  if (!company && !icpNumber) return html``;
  // A web view has one window, and may open no other.
  const target = isWebView() ? "_self" : "_blank";
  return html`<div class="operator">${[
    icpNumber &&
      html`<a href="https://beian.miit.gov.cn/" target="${target}" rel="noopener noreferrer">${icpNumber}</a>`,
    company && html`<p>${company}</p>`,
  ]}</div>`;
}
