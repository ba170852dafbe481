/*
 * Shows the platform's rules as views stacked on one page: a menu, and single rules over it or
 * alone. The menu draws from the paged list `rules`; a click on a row hands its key to `openRule`,
 * which takes the rule from that list or else asks the server for it. The text is then cut up by
 * `ruleSections`. `startRules` has to run once before the clicks do anything.
 */
import type { ContentItem } from "../../contract/content";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { remote } from "../client/remote";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { moreOf, whenRead } from "../shell/lists";
import { pageOfViews, type View } from "../shell/views";
import { ruleSections } from "./rule-sections";

const page = pageOfViews("publisherRulesPage");
export const rules = paged(({ before }) => api("GET /content", { query: { type: "rule", before } }));

export function startRules() {
  page.start();
  onInside(byId("publisherPage"), "click", '[data-publisher-action="show-publisher-rules"]', () =>
    openRules(),
  );
  onInside(byId("publisherRulesBody"), "click", "[data-publisher-rule-id]", ({ dataset }) =>
    openRule(dataset.publisherRuleId ?? ""),
  );
}

/** The menu of the platform's rules, or one of them over it. */
export function openRules(slug?: string) {
  page.open({ kind: "rules", title: "规则说明", draw: menu, read: rules.read });
  // "publish" and "funds" both lead to "publish-rule"; another slug is passed on as it is. The
  // menu was opened first, so it lies beneath the rule.
  if (slug) openRule(["publish", "funds"].includes(slug) ? "publish-rule" : slug);
}

export const closeRules = page.close;

/**
 * The menu writes this key into its rows and `openRule` compares with it, so both must build it
 * the same way.
 */
const keyOf = ({ slug, id }: ContentItem) => slug || id;

/** By itself, its back button leads to whatever lies beneath. */
export function openRule(key: string) {
  // A link may name a rule that stands beyond the page that was read of their list.
  const alone = remote(async () => {
    const { items } = await api("GET /content", { query: { type: "rule", slug: key } });
    return items[0];
  }, undefined);
  // Looked up anew at each call, so title and text follow whichever of the two reads brings the
  // rule.
  const rule = () => rules.items.find((item) => keyOf(item) === key) ?? alone.value;
  async function read() {
    if (!rule()) await alone.read();
    // Goes back only while this view is still the shown one; after the wait, the user may have
    // moved on to another.
    if (!rule() && page.shown() === view) page.back();
  }
  const view: View = {
    kind: "rule",
    id: key,
    title: () => rule()?.title ?? "规则说明",
    draw() {
      const found = rule();
      return found ? article(found) : whenRead({ ...alone, read }, () => html``);
    },
    read,
  };
  page.open(view);
}

const marks: [RegExp, string][] = [
  [/publish|发布/, "发"],
  [/accept|接单/, "接"],
  [/report|举报/, "报"],
  [/penalty|惩罚/, "罚"],
  [/credit|信誉/, "信"],
  [/promot(ion|e)|推广/, "推"],
  [/disclaimer|免责/, "免"],
];

function menu(): Markup {
  const row = (rule: ContentItem) => {
    // The first match wins, so the order of `marks` counts: a title with both 发布 and 推广 gets "发".
    // Without a match the mark is "规".
    const [, mark = "规"] = marks.find(([words]) => words.test(`${rule.slug} ${rule.title}`)) ?? [];
    return html`<button type="button" class="row" data-publisher-rule-id="${keyOf(rule)}">${[
      html`<i class="glyph" aria-hidden="true">${mark}</i>`,
      html`<span><b>${rule.title}</b><small>${rule.summary}</small></span>`,
      icon("next", "small"),
    ]}</button>`;
  };
  return html`<p class="note info">请先阅读与当前操作相关的规则。规则中心内容会随平台审核、资金和风控机制同步更新。</p>
${whenRead(rules, () =>
  rules.items.length > 0
    ? html`<section class="card rows">${rules.items.map(row)}</section>${moreOf(rules)}`
    : html`<p class="empty">规则内容暂时无法加载，请稍后重试。</p>`,
)}
<p class="publisher-foot">榕帆集运营团队 · 本规则在法律允许范围内解释和更新</p>`;
}

/**
 * The summary stands in for missing content; if both are empty strings, `ruleSections` supplies
 * its placeholder paragraph.
 */
function article(rule: ContentItem): Markup {
  return html`${ruleSections(rule.content || rule.summary).map(
    ({ heading, paragraphs }) =>
      html`<section class="card stack"><h2>${heading}</h2>${paragraphs.map((text) => html`<p class="fine">${text}</p>`)}</section>`,
  )}<p class="publisher-foot">本规则用于平台运营与风控提示，具体处理以任务实时状态、审核记录和平台核验结果为准。</p>`;
}
