/*
 * Opens the dialogs that confirm buying a plan or a pack, and hands the confirmed order to
 * `purchase`. `askForPlan` and `askForPack` hold on to the product they were given, while balance,
 * holdings and payment channel are looked up at each draw. When `purchase` finds that the offer
 * has changed, it calls back into the same function with the product looked up anew, which opens a
 * new dialog. Where the wallet falls short, a top-up button takes the place of the confirming one.
 */
import type { BenefitSnapshot, MembershipPlan, Product } from "../../contract/commerce";
import { DOWNGRADE_FAULT, expiryAfterPurchase } from "../../rules/memberships";
import { yuanText } from "../../rules/money";
import { TOP_TIME_LASTS_DAYS } from "../../rules/promotion";
import { benefitsInForce, liveMembership, ownCommerce } from "../client/account";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { topUpButton } from "../publisher/parts";
import { type Dialog, dialogButtons, openDialog } from "../shell/dialog";
import { readTogether } from "../shell/lists";
import { readOrTell } from "../shell/views";
import { balanceText, isKnown, missingCents, wallet } from "../wallet/wallet";
import { expiryText, isDowngrade, type PackKind, packWords, usableText } from "./holdings";
import { choiceAttributes, chosen, packPriceCents, packsOf, paidPlans } from "./offers";
import { purchase } from "./purchases";

/* A dialog keeps the price that it opened with, and sends the version that belongs to that price. */

/** The same may have been bought on another device or in another tab: what is owned is read anew. */
function openOffer(dialog: Dialog) {
  // `purchase` and `closeDialogAbout` look for the shown dialog under this frame name, and the
  // latter compares `about` with the product id. Both must stay in step with the dialogs opened
  // here.
  openDialog({ ...dialog, frame: "commerceDialog" });
  // Not awaited: the dialog is already open with what is known so far.
  void readOrTell({ read: () => readTogether(ownCommerce, wallet) });
}

export function askForPlan(plan: MembershipPlan | undefined) {
  // A plan without a product cannot be bought. Undefined arrives when the plan is no longer among
  // the paid ones as the offer is asked for again; then no dialog opens.
  if (!plan?.productId || !plan.enabled) return;
  const { productId, productVersion, planId, benefits } = plan;
  openOffer({
    about: productId,
    title: `开通${plan.name}`,
    draw: () => planOffer(plan),
    confirm(dialog) {
      // Built on confirming, not on opening, because the channel can be changed while the dialog
      // is open. "bounty_wallet" is sent as "wallet", any other channel as "external".
      const order = {
        productId,
        paymentMethod: paysFromWallet() ? ("wallet" as const) : ("external" as const),
        expectedVersion: productVersion ?? 0,
        expectedBenefitVersion: benefits.configVersion,
      };
      // Looked up by plan id, so the plan is found again even if it is now sold under another
      // product id.
      return purchase(dialog, plan.name, order, () =>
        askForPlan(paidPlans().find((now) => now.planId === planId)),
      );
    },
  });
}

const paysFromWallet = () => chosen.channel === "bounty_wallet";

function planOffer(plan: MembershipPlan) {
  const { planId, priceCents, durationDays, benefits } = plan;
  const isRefused = isDowngrade(plan);
  const liveUntil = liveMembership()?.expiresAt;
  // The server's clock is used, so a wrong clock on the device does not shift the expiry that is
  // shown. Without a live membership the first argument is null.
  const until = expiryAfterPurchase(
    liveUntil ? new Date(liveUntil) : null,
    durationDays,
    new Date(serverNow()),
  );
  const channel = (value: string, name: string, note: string) =>
    html`<button type="button" ${choiceAttributes(chosen.channel === value)} data-membership-channel="${value}"><b>${name}</b><small>${note}</small></button>`;
  const confirm = html`<button type="button" class="btn primary" data-commerce-dialog="membership"
  data-channel="${chosen.channel}" data-id="${planId}">${paysFromWallet() ? "确认钱包支付" : "前往支付宝"}</button>`;
  // The balance matters only when the wallet pays: with Alipay chosen, an empty wallet still leads
  // to the confirming button. A refused downgrade is not sent to top up either.
  const isShort = paysFromWallet() && !isRefused && missingCents(priceCents) > 0;
  return html`<p class="fine">请选择支付方式。支付宝支付仍按原流程发起，悬赏钱包支付会在服务端余额校验通过后立即开通。</p>
<div class="tiles">${channel("alipay", "支付宝", "跳转支付宝完成支付")}${channel("bounty_wallet", "悬赏钱包", `余额 ¥${balanceText("bounty")}`)}</div>
<div class="bill">${liveUntil && line("当前有效期", `至 ${expiryText(liveUntil)}`)}
${
  !isRefused &&
  html`${line("会员时长", `${durationDays}天，有效期至 ${expiryText(until.toISOString())}`)}
${benefits.giftedTopCount > 0 && line("赠送置顶", `${benefits.giftedTopCount}小时，有效期内可用`)}`
}
${paysFromWallet() && html`${line("本次应付", `¥${yuanText(priceCents)}`)}${!isRefused && balanceAfter(priceCents)}`}
${limitOfFree(priceCents)}<div class="total">应付 ¥${yuanText(priceCents)}</div></div>
${isRefused && html`<p class="note">${DOWNGRADE_FAULT}</p>`}
${!isRefused && changesRates(benefits) && html`<p class="note">已报名的任务仍按报名时的收益比例到账，已出资的悬赏仍按原服务费率</p>`}
${dialogButtons(isShort ? topUpButton() : confirm, "取消", "commerce")}`;
}

/**
 * One differing rate is enough. With 8000 basis points in force and 8500 in the plan, the note
 * about tasks already joined appears; a renewal at equal rates shows none.
 */
function changesRates({ memberPayoutRateBps, publisherServiceFeeBps }: BenefitSnapshot): boolean {
  const own = benefitsInForce();
  return (
    memberPayoutRateBps !== own.memberPayoutRateBps || publisherServiceFeeBps !== own.publisherServiceFeeBps
  );
}

export function askForPack(kind: PackKind, pack: Product | undefined) {
  if (!pack) return;
  // Packs are paid from the wallet alone, so `chosen.channel`, which belongs to the plans, plays
  // no part here.
  const order = { productId: pack.id, paymentMethod: "wallet" as const, expectedVersion: pack.version };
  const { unit, pack: name } = packWords[kind];
  openOffer({
    about: pack.id,
    title: `确认购买${name}`,
    draw: () => packOffer(kind, pack),
    // The retry looks the pack up by product id. If it is no longer on sale, `askForPack` gets
    // undefined and opens nothing.
    confirm: (dialog) =>
      purchase(dialog, `${pack.quantity}${unit}${name}`, order, () =>
        askForPack(
          kind,
          packsOf(kind).find(({ id }) => id === pack.id),
        ),
      ),
  });
}

function packOffer(kind: PackKind, pack: Product) {
  const { id, quantity } = pack;
  const priceCents = packPriceCents(pack);
  const { unit, verb } = packWords[kind];
  const content = `${quantity}${unit}${verb}`;
  const confirm = html`<button type="button" class="btn primary" data-commerce-dialog="buy" data-kind="${kind}" data-id="${id}">确认扣款</button>`;
  return html`<p class="fine">将从悬赏钱包扣除，支付成功后${content}立即进入对应库存。</p>
<div class="bill"><div class="total">${content} · ¥${yuanText(priceCents)}</div>${limitOfFree(priceCents)}
${line("有效期", kind === "top" ? `到账起${TOP_TIME_LASTS_DAYS}天` : "长期有效")}${line("当前可用", `${usableText(kind)} ${unit}`)}
${line("当前悬赏钱包余额：", `¥${balanceText("bounty")}`)}${balanceAfter(priceCents)}</div>
${dialogButtons(missingCents(priceCents) > 0 ? topUpButton() : confirm, "暂不购买", "commerce")}`;
}

/**
 * Gives false for any price but 0, so paid offers get no such line.
 */
const limitOfFree = (priceCents: number) => priceCents === 0 && line("免费领取", "每个账号限一次");

const line = (label: string, value: string) => html`<div><span>${label}</span><span>${value}</span></div>`;

/**
 * `missingCents` is price less balance. A price of 500 against 300 gives 200, shown as the
 * shortfall; against 1200 it gives -700, and the sign is turned to show 700 left.
 */
function balanceAfter(priceCents: number) {
  const missing = missingCents(priceCents);
  if (missing > 0) return html`<div><span>余额不足，还差 ¥${yuanText(missing)}</span></div>`;
  // A balance that is not known yet would give a made-up remainder, so the line is left out.
  return isKnown("bounty") && line("支付后余额", `¥${yuanText(-missing)}`);
}
