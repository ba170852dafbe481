import { api } from "../client/api";
import { remote } from "../client/remote";
import { isWebView } from "../client/web-view";
import { html } from "../common/markup";

/** Who runs the platform, and its number in the register of websites. Where the server tells neither, nothing is shown. */
export const operator = remote<{ company: string; icpNumber: string }>(
  () => api("GET /system/config"),
  { company: "", icpNumber: "" },
  // The gate shows it after a sign-out too.
  { isPublic: true },
);

/** Never fails: what else a page says does not wait for it. */
export const readOperator = () => operator.readOnce().catch(() => {});

/** The number comes first: who has a long name and many ways to be reached must not push it out of sight. */
export function operatorNote() {
  const { company, icpNumber } = operator.value;
  if (!company && !icpNumber) return html``;
  // A web view has one window, and may open no other.
  const target = isWebView() ? "_self" : "_blank";
  return html`<div class="operator">${[
    icpNumber &&
      html`<a href="https://beian.miit.gov.cn/" target="${target}" rel="noopener noreferrer">${icpNumber}</a>`,
    company && html`<p>${company}</p>`,
  ]}</div>`;
}
