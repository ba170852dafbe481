import type { Action } from "../../backend/actions";
import { api, type ReplyOf } from "../../backend/api";
import { keyedWrite } from "../../backend/keyed-writes";
import { html } from "../../common/markup";
import { notify } from "../../shell/toast";
import { readAgainIfRefused } from "../frame/editors";
import { card, listOr, row } from "../frame/parts";
import { answerTo } from "../frame/questions";
import { channelLabels, timeText, whoText } from "../frame/texts";
import { usersPage } from "./users-page";

export function identityQueue({ items, total }: ReplyOf<"GET /admin/identity-verifications">) {
  return card(
    { title: "实名认证待复核", note: "通过或驳回均产生用户通知与管理员审计", tag: `${total} 项` },
    listOr(
      items,
      ({ id, user, provider, providerMessage, idNumberMasked, createdAt }) =>
        row(
          whoText(user),
          html`${provider} · ${user.realNameMasked} · ${idNumberMasked}<br>${providerMessage && html`${providerMessage}<br>`}${timeText(createdAt)}`,
          reviewButtons("identity", id),
        ),
      "暂无待复核实名认证",
    ),
  );
}

export function bindingQueue({ items, total }: ReplyOf<"GET /admin/bindings">) {
  return card(
    { title: "收款绑定待复核", note: "只展示后端返回的脱敏账号信息", tag: `${total} 项` },
    listOr(
      items,
      ({ id, user, type, accountMasked, payeeNameMasked, updatedAt }) =>
        row(
          whoText(user),
          html`${channelLabels[type]} · ${accountMasked}${payeeNameMasked && ` · ${payeeNameMasked}`}<br>${timeText(updatedAt)}`,
          reviewButtons("binding", id),
        ),
      "暂无待复核收款绑定",
    ),
  );
}

const kinds = {
  identity: { name: "实名认证", route: "POST /admin/identity-verifications/:id/review" },
  binding: { name: "收款绑定", route: "POST /admin/bindings/:id/review" },
} as const;

function reviewButtons(kind: keyof typeof kinds, id: string) {
  const record = html`type="button" data-phase6-admin-review="${kind}" data-id="${id}"`;
  return html`<button class="btn small soft" ${record} data-decision="approve">通过</button><button class="btn small" ${record} data-decision="reject">驳回</button>`;
}

export const accountReviewActions: Action[] = [{ control: "[data-phase6-admin-review]", run: review }];

async function review({ dataset: { phase6AdminReview, id = "", decision } }: HTMLElement) {
  const kind = phase6AdminReview === "identity" ? "identity" : "binding";
  const approves = decision === "approve";
  const reason = approves ? "" : answerTo("请输入驳回原因（必填）");
  if (!approves && !reason) return notify("驳回复核必须填写原因");
  const verb = approves ? "通过" : "驳回";
  if (!confirm(`确认${verb}这项${kinds[kind].name}申请吗？`)) return;

  const verdict = approves ? { decision: "approve" as const } : { decision: "reject" as const, reason };
  const { replayed } = await readAgainIfRefused(
    usersPage,
    keyedWrite({ prefix: `admin-${kind}-review`, scope: [id, verdict] }, (idempotencyKey) =>
      api(kinds[kind].route, { id, body: { ...verdict, idempotencyKey } }),
    ),
  );
  notify(`${verb}成功${replayed ? "（幂等重放）" : ""}`);
  await usersPage.read();
}
