/*
 * Opens a detail drawer for one user when a control carrying the user's id is clicked. One reply
 * feeds four sections: the account, its figures, bindings with identity checks, and recent money
 * movements with violations. The section functions turn their parts of the reply into markup and
 * ask for nothing further.
 */
import { yuan } from "../../../rules/money";
import { api, type ReplyOf } from "../../client/api";
import { onConsole } from "../frame/console";
import { openDetailDrawer } from "../frame/drawer";
import { amount, card, coded, facts, listOr, row, stat, stats } from "../frame/parts";
import { channelLabels, joined, labelOf, statusLabel, timeText, whoText } from "../frame/texts";

type Detail = ReplyOf<"GET /admin/users/:id">;

export function startUserDetail() {
  // The row buttons of the user directory set this attribute, so both names have to change
  // together.
  onConsole("click", "[data-phase6-admin-user-detail]", ({ dataset }) =>
    openDetailDrawer({
      title: "用户详情",
      loading: "正在读取聚合资料…",
      ask: () => api("GET /admin/users/:id", { id: dataset.phase6AdminUserDetail ?? "" }),
      titleOf: ({ user }) => whoText(user),
      draw: (detail) => [account(detail), figures(detail), bindingsAndChecks(detail), recent(detail)],
    }),
  );
}

/**
 * The real-name entry is a list of parts. The separator belongs to the masked name, so without a
 * name no lone dot follows the status.
 */
function account({ user }: Detail) {
  return card(
    { title: "账号概况" },
    facts({
      手机号: user.phone || "-",
      "角色/状态": `${user.role} · ${statusLabel(user.status)}`,
      实名: [user.realNameStatus, user.realNameMasked && ` · ${user.realNameMasked}`],
      注册: timeText(user.createdAt),
    }),
  );
}

/**
 * Wallet amounts are in cents and pass through yuan, whereas the counts are shown as they come. A
 * membership without a benefit version reads as a dash.
 */
function figures({ wallet, membership, counts }: Detail) {
  return stats(
    stat("可用余额", yuan(wallet.balanceCents), `冻结 ${yuan(wallet.frozenCents)}`),
    stat("会员档位", membership.planId, `权益版本 ${membership.benefitConfigVersion ?? "-"}`),
    stat("发布任务", counts.tasks, "真实聚合"),
    stat("报名记录", counts.applications, `违规 ${counts.violations}`),
  );
}

/**
 * Only the bindings have a text for an empty list; with no identity checks the lower part adds
 * nothing. A review reason brings its own separator, so the two appear or stay away together.
 */
function bindingsAndChecks({ bindings, identityVerifications }: Detail) {
  return card(
    { title: "绑定与认证" },
    listOr(
      bindings,
      ({ type, accountMasked, status, reviewReason }) =>
        row(joined(labelOf(channelLabels, type), accountMasked), [
          statusLabel(status),
          reviewReason && ` · ${reviewReason}`,
        ]),
      "暂无绑定资料",
    ),
    identityVerifications.map(({ status, provider, createdAt }) =>
      row(`实名认证 · ${statusLabel(status)}`, `${provider} · ${timeText(createdAt)}`),
    ),
  );
}

/**
 * Gives back two cards as one entry, so the drawer receives an array within its array of sections.
 * The score change goes to the row unformatted, unlike the ledger amount.
 */
function recent({ recentLedger, recentViolations }: Detail) {
  return [
    card(
      { title: "近期资金流水" },
      listOr(
        recentLedger,
        ({ kind, createdAt, amountCents }) =>
          row(coded(kind), timeText(createdAt), amount(yuan(amountCents))),
        "暂无资金流水",
      ),
    ),
    card(
      { title: "近期违规" },
      listOr(
        recentViolations,
        ({ action, reason, createdAt, scoreDelta }) =>
          row(action, `${reason} · ${timeText(createdAt)}`, scoreDelta),
        "暂无违规记录",
      ),
    ),
  ];
}
