import type { AdminWithdrawal } from "../../../contract/admin";
import type { Action } from "../../backend/actions";
import { api, isRefusal } from "../../backend/api";
import { html } from "../../common/markup";
import { facts } from "../frame/parts";
import { answerTo, isMeant } from "../frame/questions";
import { channelLabels, timeText, whoText, yuan } from "../frame/texts";
import { decide, decisions, queueCard, queueCards, queues } from "./queues";

export const withdrawalQueue = () => queueCards(queues.withdrawals, withdrawalCard, "暂无提现申请");

export const withdrawalActions: Action[] = [{ control: "[data-admin-withdrawal]", run: review }];

/** Its heading is what has to be paid out: the amount less the fee. */
function withdrawalCard({
  id,
  user,
  status,
  payee,
  walletType,
  amountCents,
  feeCents,
  payoutCents,
  createdAt,
}: AdminWithdrawal) {
  const wallet = walletType === "income" ? "收益钱包" : "悬赏钱包";
  return queueCard(
    html`data-case="${id}"`,
    `提现 ${yuan(payoutCents)}`,
    html`<p class="fine">${whoText(user)} · ${status} · ${timeText(createdAt)}</p>`,
    facts({
      申请: `${wallet} ${yuan(amountCents)} · 手续费 ${yuan(feeCents)}`,
      ...(payee && { 收款人: payee.name, [channelLabels[payee.type]]: payee.account }),
    }),
    status === "pending" &&
      decisions(html`data-admin-withdrawal="${id}"`, ["reject", "退回"], ["mark_paid", "确认已线下打款"]),
  );
}

async function review(button: HTMLElement) {
  if (!isMeant(button)) return;
  const id = button.dataset.adminWithdrawal ?? "";
  const isPaid = button.dataset.decision === "mark_paid";
  const text = answerTo(isPaid ? "请输入外部渠道真实付款凭据编号" : "请输入退回原因");
  if (!text) return;
  const body = isPaid
    ? { decision: "mark_paid" as const, providerReference: text }
    : { decision: "reject" as const, reason: text };
  try {
    await decide(
      queues.withdrawals,
      api("POST /admin/withdrawals/:id/review", { id, body }),
      () => "提现复核状态已更新",
    );
  } catch (error) {
    // The money may have gone out twice: who was first, and with which reference, must not fade like a toast.
    if (isPaid && isRefusal(error)) alert(error.message);
    else throw error;
  }
}
