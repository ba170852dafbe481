/*
 * Defines the console page for users, which joins a filtered directory with two queues of accounts
 * that wait for a review. One read fetches all three lists, and drawing takes them apart again by
 * position. The queue rows end in approve and reject buttons whose data attributes tell the review
 * handler the kind, the record and the decision. That handler reads this page again after a
 * review, which brings the queues up to date.
 */
import type { AdminUser } from "../../../contract/admin/users";
import { api, type QueryOf, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { choiceFilter, filterForm, textFilter } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, firstPage, listOr, pager, row, rowButton, table, twoLines } from "../frame/parts";
import { about } from "../frame/questions";
import { channelLabels, joined, labelOf, statusLabel, timeText, toldYuan, whoText } from "../frame/texts";

type Filters = QueryOf<"GET /admin/users">;

export const usersPage = consolePage({
  mode: "users",
  loading: "正在读取用户与认证的真实数据…",
  first: firstPage,
  ask(query: Filters) {
    // Both queues use one fixed query, the first page of pending entries. The directory's filters
    // and pager do not reach them, so a total can be larger than the number of rows below it.
    const waiting = { query: { status: "pending" as const, ...firstPage } };
    // One failed request fails the whole read, so the directory does not appear without its
    // queues. The order of the requests is the order in which draw unpacks the replies.
    return Promise.all([
      api("GET /admin/users", { query }),
      api("GET /admin/identity-verifications", waiting),
      api("GET /admin/bindings", waiting),
    ]);
  },
  controls: filters,
  draw: ([{ items, total }, identities, bindings], state) => [
    html`<button type="button" class="link" data-admin-queue="accounts">待复核：实名 ${identities.total} · 收款绑定 ${bindings.total} ›</button>`,
    card(
      {
        title: "用户目录",
        note: "支持公开短号、完整手机号和昵称；完整手机号仅管理员可见",
        tag: `${total} 人`,
      },
      filters(state),
      table(["用户", "手机号", "角色/状态", "注册时间", "操作"], items.map(cellsOf), "暂无匹配用户"),
      pager("users", state, total),
    ),
    html`<div class="kvl-admin-split" id="kvlAdminQueue-accounts">${identityQueue(identities)}${bindingQueue(bindings)}</div>`,
  ],
});

/**
 * Each key is the code that goes into the query, and its value is the word the administrator sees.
 */
function filters({ q, role, status }: Filters) {
  return filterForm(
    "data-phase6-admin-users-filter",
    textFilter("q", "用户号、手机号或昵称", q),
    choiceFilter("role", "全部角色", { user: "普通用户", admin: "管理员" }, role),
    choiceFilter("status", "全部状态", { active: "正常", disabled: "停用" }, status),
  );
}

/**
 * Five cells for the five column titles of the directory, in the same order. The row shows the
 * public id, while the button carries the internal one.
 */
function cellsOf(user: AdminUser) {
  return [
    twoLines(html`<b>${user.displayName || "未命名"}</b>`, `ID ${user.publicId}`),
    user.phone || "-",
    `${user.role} · ${statusLabel(user.status)}`,
    timeText(user.createdAt),
    rowButton("查看详情", "data-phase6-admin-user-detail", user.id),
  ];
}

/**
 * A holder is a disabled account that already occupies the identity. Approval moves the identity
 * to this user and leaves the balance with the holder, so both the row and the confirmation say
 * so.
 */
function identityQueue({ items, total }: ReplyOf<"GET /admin/identity-verifications">) {
  return card(
    { title: "实名认证待复核", note: "通过或驳回均产生用户通知与管理员审计", tag: `${total} 项` },
    listOr(
      items,
      ({ id, user, holder, provider, providerMessage, idNumberMasked, createdAt }) => {
        // Worked out once, so that the administrator confirms exactly the text that stands in the
        // row.
        const identity = joined(user.realNameMasked, idNumberMasked);
        return row(
          whoText(user),
          html`${provider} · ${identity}<br>${providerMessage && html`${providerMessage}<br>`}${holder && html`停用账号 ${whoText(holder)} 占用着该身份，通过后身份归本账号，余额 ${toldYuan(holder.balanceCents)} 留在原账号<br>`}${timeText(createdAt)}`,
          reviewButtons(
            "identity",
            id,
            user,
            `实名：${identity}`,
            holder && `停用账号：${whoText(holder)}，余额 ${toldYuan(holder.balanceCents)}，通过后失去该身份`,
          ),
        );
      },
      "暂无待复核实名认证",
    ),
  );
}

function bindingQueue({ items, total }: ReplyOf<"GET /admin/bindings">) {
  return card(
    { title: "收款绑定待复核", note: "只展示后端返回的脱敏账号信息", tag: `${total} 项` },
    listOr(
      items,
      ({ id, user, type, accountMasked, payeeNameMasked, updatedAt }) => {
        // Used in the row and again in the confirmation, as with the identity above.
        const account = joined(labelOf(channelLabels, type), accountMasked, payeeNameMasked);
        return row(
          whoText(user),
          html`${account}<br>${timeText(updatedAt)}`,
          reviewButtons("binding", id, user, `收款账户：${account}`),
        );
      },
      "暂无待复核收款绑定",
    ),
  );
}

/**
 * The further lines may be undefined: an identity that nobody else holds comes without a line
 * about a holder.
 */
function reviewButtons(
  kind: "identity" | "binding",
  id: string,
  user: Parameters<typeof whoText>[0],
  ...named: (string | undefined)[]
) {
  // Both buttons share these attributes, and the decision tells them apart. The id is that of the
  // entry under review, not of the user, and it ends up in the address of the review request.
  const record = html`type="button" data-phase6-admin-review="${kind}" data-id="${id}" ${about(`用户：${whoText(user)}`, ...named)}`;
  return html`<button class="btn small soft" ${record} data-decision="approve">通过</button><button class="btn small" ${record} data-decision="reject">驳回</button>`;
}
