/*
 * Lets administrators see and change what each membership tier grants, such as payout rate,
 * service fee and free refreshes. The page reads the tiers together with their change records and
 * draws one form per tier, filled from the newest version. On submit the form is turned back into
 * figures, compared with what is in force, put to the administrator as a question and sent as a
 * new version. The version a form was drawn from travels with it in a data attribute, so that the
 * server can tell whether someone else has saved since.
 */
import type { BenefitSnapshot } from "../../../contract/commerce";
import { tierName } from "../../../rules/memberships";
import { membershipPlans } from "../../client/account";
import { api, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { olderWords } from "../../client/form-drafts";
import { keyedWrite } from "../../client/keyed-writes";
import { html } from "../../common/markup";
import { notify } from "../../shell/toast";
import {
  areChangesMeant,
  fieldsOf,
  readAfterSaving,
  readAgainIfRefused,
  saveButton,
  wholeNumber,
} from "../frame/editors";
import { textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { cardHead } from "../frame/parts";
import { warning } from "../frame/records";
import { membershipsEntry } from "../holdings/memberships-page";
import { changesCard, planLines, readChanges, timeField, versionLine, wishedTime } from "./versions";

type Tier = ReplyOf<"GET /admin/membership-benefits">["items"][number];

export const benefitsPage = consolePage({
  mode: "benefits",
  loading: "正在读取会员权益版本…",
  failure: "会员权益读取失败",
  wayOn: membershipsEntry,
  first: {},
  // The order of this pair is relied on elsewhere: saving looks for the tier in the first part,
  // and the click on a change record, set up with the products page, takes the second.
  ask: () => Promise.all([api("GET /admin/membership-benefits"), readChanges("membership_benefit")]),
  draw([{ items }, changes]) {
    // The first tier of the reply goes above the link to the memberships and the others below it.
    // This goes by position and not by id.
    const [free, ...paid] = items.map(editor);
    return [
      cardHead({
        title: "会员权益",
        note: "统一管理接单收益、发布费率和推广权益",
        tag: `${items.length} 档`,
      }),
      warning("权益修改只影响新购买、新出资任务和新报名；历史订单、已出资任务和既有报名继续使用冻结快照。"),
      free,
      membershipsEntry(),
      paid,
      changesCard(changes),
    ];
  },
});

/** 9000 is "90", 1510 "15.10". A tier without a version has no rates: nobody is to save 0 % unawares. */
const percentText = (bps?: number) => (bps === undefined ? "" : (bps / 100).toFixed(2).replace(".00", ""));
/**
 * A missing rate reads as "未知" here, whereas the input stays empty. A rate of 0 is a real one and
 * reads as "0%".
 */
const rateText = (bps?: number) => (bps === undefined ? "未知" : `${percentText(bps)}%`);

/**
 * The name that users see in the plans comes first; a tier that is not among them gets its name
 * from the rules.
 */
const nameOf = (id: string) =>
  membershipPlans.value.find(({ planId }) => planId === id)?.name ?? tierName(id);

const termsOf = (version: NonNullable<Tier["current"]>, time: string) =>
  `v${version.configVersion} · ${time} · 接单收益 ${rateText(version.memberPayoutRateBps)} · 服务费 ${rateText(version.publisherServiceFeeBps)}`;

/**
 * Filled from the newest version, which may still be waiting, while the line under the form tells
 * what is in force. A tier without a version counts as version 0, and that number is sent back on
 * saving.
 */
function editor(tier: Tier) {
  const { id, latest } = tier;
  const version = latest?.configVersion ?? 0;
  const fields = fieldsOf(`${id} v${version}`);
  const draft = `benefits ${id}`;
  const percent = html`type="number" min="0" max="100" step="0.01" required`;
  const count = html`${wholeNumber(0, 1000)} required`;
  return html`<section class="kvl-admin-card kvl-admin-product" data-id="${id}">${cardHead({
    title: nameOf(id),
    note: `${id} · 权益最新 v${version}`,
    tag: id === "free" ? "基础档" : "会员档",
  })}
<form class="kvl-admin-form-grid" data-admin-benefit-form data-plan-id="${id}" data-version="${version}">${[
    fields.input("接单收益比例（%）", "memberPayoutRate", percentText(latest?.memberPayoutRateBps), percent),
    fields.input(
      "发布服务费率（%）",
      "publisherServiceFee",
      percentText(latest?.publisherServiceFeeBps),
      percent,
    ),
    fields.input("每日免费刷新", "dailyFreeRefreshCount", latest?.dailyFreeRefreshCount ?? 0, count),
    fields.input("开通赠送置顶", "giftedTopCount", latest?.giftedTopCount ?? 0, count),
    html`<div class="kvl-admin-field wide" data-draft="${draft}" data-draft-version="${version}">${[
      fields.text("权益说明", "description", latest?.description ?? "", html`maxlength="2000"`),
      olderWords(draft),
    ]}</div>`,
    timeField(fields, tier),
    html`<div class="checks">${[
      fields.tick("优先审核", "priorityReview", latest?.priorityReview ?? false),
      fields.tick("专属服务", "dedicatedService", latest?.dedicatedService ?? false),
    ]}</div>`,
    saveButton("保存权益新版本"),
  ]}</form>
${versionLine(tier, termsOf, "已报名任务仍按报名快照结算")}</section>`;
}

type ComparedTerms = Pick<
  BenefitSnapshot,
  "memberPayoutRateBps" | "publisherServiceFeeBps" | "dailyFreeRefreshCount" | "giftedTopCount"
>;

/**
 * The keys serve twice: they match the old terms with the new ones and are the words shown in the
 * question. Terms left out here, such as the description or the two ticks, change without being
 * named there.
 */
const comparedTerms = (terms: ComparedTerms) => ({
  接单收益: rateText(terms.memberPayoutRateBps),
  服务费: rateText(terms.publisherServiceFeeBps),
  每日免费刷新: terms.dailyFreeRefreshCount,
  开通赠送置顶: terms.giftedTopCount,
});

export const benefitActions: Action[] = [{ control: "[data-admin-benefit-form]", on: "submit", run: save }];

const FIGURES_ARE_ALSO_TOLD = "注意：如改动了数值，请同时更新权益说明和“内容与公告”中的规则";

/**
 * Nothing is written until the administrator has agreed, and a time that has passed throws before
 * he is even asked. Notice and re-reading come after the write, so an error thrown by it skips
 * both.
 */
async function save(form: HTMLElement) {
  const { planId: id = "", version } = form.dataset;
  // Needed for the tier's planned versions. If the tier is not found, the question merely says
  // from when the change holds.
  const tier = benefitsPage.value?.[0].items.find((tier) => tier.id === id);
  const texts = textsOf(form);
  // Percent become hundredths of a percent: "15.1" gives 1510. Rounding is needed because 0.29 *
  // 100 comes out slightly below 29. A tick is read from whether its name is present at all, since
  // an unticked box sends nothing.
  const wish = {
    memberPayoutRateBps: Math.round(Number(texts.memberPayoutRate) * 100),
    publisherServiceFeeBps: Math.round(Number(texts.publisherServiceFee) * 100),
    dailyFreeRefreshCount: Number(texts.dailyFreeRefreshCount),
    giftedTopCount: Number(texts.giftedTopCount),
    priorityReview: "priorityReview" in texts,
    dedicatedService: "dedicatedService" in texts,
    description: texts.description ?? "",
    expectedVersion: Number(version),
    ...wishedTime(texts.effectiveAt, tier),
  };
  // The reminder comes last whether or not a figure was changed, as the description is free text
  // that nothing here checks against the figures.
  const effects = [...planLines(wish, tier, comparedTerms), FIGURES_ARE_ALSO_TOLD];
  if (!areChangesMeant(form, nameOf(id), ...effects)) return;
  await readAgainIfRefused(
    benefitsPage,
    keyedWrite({ prefix: "benefit-update", scope: [id, wish] }, (idempotencyKey) =>
      api("PATCH /admin/membership-benefits/:id", { id, body: { ...wish, idempotencyKey } }),
    ),
  );
  notify("会员权益新版本已保存");
  await readAfterSaving(benefitsPage, form);
}
