import type { AdminWithdrawal } from "../../../contract/admin/queues";
import { yuan } from "../../../rules/money";
import { paysToWechat } from "../../client/account";
import { api } from "../../client/api";
import { isRefusal } from "../../client/api-error";
import type { Action } from "../../client/area";
import { html } from "../../common/markup";
import { statusMessage } from "../../common/problem";
import { dotted } from "../../shell/dotted";
import { coded, facts } from "../frame/parts";
import { answerTo, forgetAnswers, isMeant } from "../frame/questions";
import { warning } from "../frame/records";
import { channelLabels, joined, labelOf, timeText, toldYuan, whoText } from "../frame/texts";
import { decide, decisions, queueCard, queueCards, queues, type ShownWithdrawal } from "./queues";

export const withdrawalQueue = () => queueCards(queues.withdrawals, withdrawalCard, "暂无提现申请");

export const withdrawalActions: Action[] = [{ control: "[data-admin-withdrawal]", run: review }];

const wallets = { income: "收益钱包", bounty: "悬赏钱包" };
const words = { pending: "待打款", paid: "已打款", rejected: "已退回" };

/** For whoever comes back from paying what a colleague has decided meanwhile: no button is left that would tell him. */
const overtakenTexts = {
  pending: "",
  paid: "若您也已打款，而凭据编号不是您的，则是重复支付，必须向收款人追回。",
  rejected: "若您已打款，必须向收款人追回。",
};

/** Its heading is what has to be paid out: the amount less the fee. */
function withdrawalCard({
  id,
  user,
  isUserDisabled,
  isPayeeReplaced,
  status,
  payee,
  providerReference,
  walletType,
  amountCents,
  feeCents,
  payoutCents,
  createdAt,
  isOvertaken,
}: ShownWithdrawal) {
  return queueCard(
    html`data-case="${id}"`,
    [
      `用户：${whoText(user)}`,
      ...(payee ? [`收款账户：${accountText(payee)}`] : []),
      // Users ask for the same sum again and again.
      `申请时间：${timeText(createdAt)}`,
    ],
    `提现 ${toldYuan(payoutCents)}`,
    html`<p class="fine">${dotted(whoText(user), coded(status, words[status]), timeText(createdAt))}</p>`,
    facts({
      申请: joined(
        [labelOf(wallets, walletType), toldYuan(amountCents)].join(" "),
        feeCents !== undefined && `手续费 ${yuan(feeCents)}`,
      ),
      ...(payee && { 收款人: payee.name, [labelOf(channelLabels, payee.type) || "收款账户"]: payee.account }),
      ...(providerReference && { 付款凭据编号: providerReference }),
    }),
    isOvertaken && warning(overtakenTexts[status]),
    status === "pending" && isUserDisabled && warning("该账号已被停用，打款前请先查看其处置历史。"),
    status === "pending" && payee?.type === "wechat" && !paysToWechat()
      ? warning("目前无法付款到微信：尚未打款的，请退回，由用户改为提现到支付宝。")
      : isPayeeReplaced && warning("用户申请提现后已更换收款账户：请先与其核实再打款，或退回由其重新申请。"),
    status === "pending" &&
      decisions(
        html`data-admin-withdrawal="${id}"`,
        ["reject", "退回", `退回金额：${toldYuan(amountCents)}`],
        ["mark_paid", "确认已线下打款", `打款金额：${toldYuan(payoutCents)}`],
      ),
  );
}

const accountText = ({ type, account, name }: NonNullable<AdminWithdrawal["payee"]>) =>
  joined([labelOf(channelLabels, type), account].join(" "), name);

/** Neither decision can be undone, and both ask for a text: one that belongs behind the other button stops it. */
function isForOtherButton(text: string, isPaid: boolean): boolean {
  const plain = text.normalize("NFKC");
  return isPaid ? !/\d/.test(plain) : /^[\w-]+$/.test(plain) && /\d{6}/.test(plain);
}

const NOT_SENT = `未提交，这笔提现仍待处理。
已经打款：请点“确认已线下打款”，填写付款凭据编号（含数字）。
没有打款、需要退还给用户：请点“退回”，用文字说明原因。`;

async function review(button: HTMLElement) {
  const id = button.dataset.adminWithdrawal ?? "";
  const isPaid = button.dataset.decision === "mark_paid";
  if (!isMeant(button)) return;
  const text = answerTo(button, isPaid ? "请输入外部渠道真实付款凭据编号" : "请输入退回原因");
  if (!text) return;
  if (isForOtherButton(text, isPaid)) {
    forgetAnswers(button);
    return alert(NOT_SENT);
  }
  const body = isPaid
    ? { decision: "mark_paid" as const, providerReference: text }
    : { decision: "reject" as const, reason: text };
  try {
    await decide(
      button,
      "withdrawals",
      // Each with a key of its own: after a lost answer, only the server can say that this money has to be recovered.
      [[id, body]],
      (idempotencyKey) =>
        api("POST /admin/withdrawals/:id/review", { id, body: { ...body, idempotencyKey } }),
      () => {
        showDecided(id, isPaid ? { status: "paid", providerReference: text } : { status: "rejected" });
        return "提现复核状态已更新";
      },
    );
  } catch (error) {
    if (!isPaid) throw error;
    // The money has gone out, and may go out twice: this must not fade like a toast.
    const doubt = "未能确认这笔打款是否已登记。请勿再次打款：若它仍待处理，请用同一凭据编号再确认一次。";
    alert(isRefusal(error) ? error.message : `${statusMessage(error)}\n${doubt}`);
  }
}

/** At once: should the list not come, a card that still asked for its money would be paid again. */
function showDecided(id: string, decided: Partial<AdminWithdrawal>) {
  const { withdrawals } = queues;
  if (!withdrawals.isRead) return;
  const { items } = withdrawals.value;
  const own = { ...decided, isOvertaken: false };
  withdrawals.set({ items: items.map((item) => (item.id === id ? { ...item, ...own } : item)) });
}
