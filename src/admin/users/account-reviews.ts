import { api } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { notify } from "../../shell/toast";
import { readAgainIfRefused } from "../frame/editors";
import { answerTo, withConcern } from "../frame/questions";
import { channelLabels, whoText } from "../frame/texts";
import { usersPage } from "./users-page";

const kinds = {
  identity: { name: "实名认证", route: "POST /admin/identity-verifications/:id/review" },
  binding: { name: "收款绑定", route: "POST /admin/bindings/:id/review" },
} as const;

export const accountReviewActions: Action[] = [{ control: "[data-phase6-admin-review]", run: review }];

/** Whose name or payout account it is */
function concernOf(kind: keyof typeof kinds, id: string): string[] {
  const [, identities, bindings] = usersPage.value ?? [];
  if (kind === "identity") {
    const check = identities?.items.find((item) => item.id === id);
    if (!check) return [];
    const { user, holder, idNumberMasked } = check;
    const loser = holder ? [`停用账号：${whoText(holder)}，通过后失去该身份`] : [];
    return [`用户：${whoText(user)}`, `实名：${user.realNameMasked} · ${idNumberMasked}`, ...loser];
  }
  const binding = bindings?.items.find((item) => item.id === id);
  if (!binding) return [];
  const { user, type, accountMasked, payeeNameMasked } = binding;
  const account = [`${channelLabels[type]} ${accountMasked}`, payeeNameMasked].filter(Boolean).join(" · ");
  return [`用户：${whoText(user)}`, `收款账户：${account}`];
}

async function review({ dataset: { phase6AdminReview, id = "", decision } }: HTMLElement) {
  const kind = phase6AdminReview === "identity" ? "identity" : "binding";
  const approves = decision === "approve";
  const about = concernOf(kind, id);
  const reason = approves ? "" : answerTo("请输入驳回原因（必填）", "", about);
  if (!approves && !reason) return notify("驳回复核必须填写原因");
  const verb = approves ? "通过" : "驳回";
  if (!confirm(withConcern(`确认${verb}这项${kinds[kind].name}申请吗？`, about))) return;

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
