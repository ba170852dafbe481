/*
 * Lists the users' memberships, shows the history of one, and lets an administrator extend it, set
 * its plan or end it. Each read brings the list and the plans together, so the page's value is a
 * pair. `adjusting` holds the row in the drawer and `chosenAction` decides which of the form's
 * fields are in use; both must be set before the drawer draws. The submit handler takes user and
 * revision from the form itself and sends the revision along as the expected one.
 */
import type { MembershipPlan } from "../../../contract/commerce";
import { membershipPlans, ownCommerce } from "../../client/account";
import { api, type QueryOf, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { refresh } from "../../client/remote";
import { html, type Markup } from "../../common/markup";
import { redraw, redrawNow } from "../../shell/redraw";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import { closeDrawer, openDetailDrawer, openDrawer, shownDrawer } from "../frame/drawer";
import { actionForm, dateAndTime, readAgainIfRefused, wholeNumber } from "../frame/editors";
import { actorText, instantOf, userLine, userText } from "../frame/exact-texts";
import { choiceFilter, filterForm, options, textFilter, textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, coded, firstPage, listOr, recordPager, table, twoLines } from "../frame/parts";
import { withConcern } from "../frame/questions";
import { json, warning } from "../frame/records";
import { membershipChanges, timeText } from "../frame/texts";
import { fields, fixedField, historyQuery, reasonField, rowButtons } from "./parts";

type Filters = QueryOf<"GET /admin/memberships">;
type Membership = ReplyOf<"GET /admin/memberships">["items"][number];

const membershipsPage = consolePage({
  mode: "benefits",
  loading: "正在读取会员实例的真实数据…",
  first: firstPage,
  // Both replies must arrive before anything is drawn, and if either request fails the whole read
  // fails. Code that uses the page's value has to unpack the pair: the list comes first, the plans
  // second.
  ask: (query: Filters) =>
    Promise.all([api("GET /admin/memberships", { query }), api("GET /membership-plans")]),
  // No reply is handed in here, so the plan filter is built from the shared `membershipPlans`.
  // `draw` uses the plans that came with the list.
  controls: (state) => filters(state, membershipPlans.value),
  draw: ([{ items, total }, plans], state) =>
    card(
      {
        title: "会员实例管理",
        note: "这里管理用户当前会员实例；权益比例版本仍在“会员权益”配置",
        tag: `${total} 人`,
      },
      warning("人工设为会员不会自动赠送置顶、刷新等库存。确需补发时，请另行进入“推广库存”填写原因调整。"),
      filters(state, plans.items),
      table(
        ["用户", "会员状态", "档位/权益版本", "有效期", "修订号", "操作"],
        items.map(cellsOf),
        "暂无匹配会员",
      ),
      recordPager("memberships", state, total),
    ),
});

const planChoices = (plans: MembershipPlan[]) =>
  plans.map(({ planId, name }): [string, string] => [planId, name]);

/**
 * The keys do two jobs: they are the values the status filter sends, and they look up the label of
 * a row's own `status`.
 */
const standings = { free: "免费档", active: "生效中", expired: "已过期" };

function filters({ q, status, planId }: Filters, plans: MembershipPlan[]) {
  return filterForm(
    "data-phase6-membership-filter",
    textFilter("q", "用户短号、手机号或昵称", q),
    choiceFilter("status", "全部状态", standings, status),
    choiceFilter("planId", "全部档位", planChoices(plans), planId),
  );
}

/**
 * As with stock, the position must match the order of the reply, because the adjust button finds
 * its row by it. The plan's name comes from the shared plans; if the plan is not among them,
 * `coded` gets the id with no name. A missing benefit version is shown as v0.
 */
function cellsOf(membership: Membership, position: number) {
  const { user, status, userStatus, planId, benefitConfigVersion, startsAt, expiresAt, revision } =
    membership;
  return [
    userLine(user),
    [coded(status, standings[status]), html`<small>账号 ${userStatus}</small>`],
    [
      html`<b>${coded(planId, membershipPlans.value.find((plan) => plan.planId === planId)?.name)}</b>`,
      html`<small>权益 v${benefitConfigVersion ?? 0}</small>`,
    ],
    twoLines(timeText(startsAt), `至 ${timeText(expiresAt)}`),
    `r${revision}`,
    rowButtons("membership", position, user.id),
  ];
}

/**
 * `membershipsPage` is not exported, so this card is how other pages lead to it: the button's
 * attribute is the one `startMemberships` listens for.
 */
export function membershipsEntry(): Markup {
  return html`<section class="kvl-admin-card kvl-ops-member-entry">${[
    html`<span><b>会员实例管理</b><small>查看每位用户的当前档位、到期时间和版本快照；人工调整不自动赠库存。</small></span>`,
    html`<button type="button" class="btn soft" data-phase6-memberships-open>进入会员实例</button>`,
  ]}</section>`;
}

/**
 * Lives outside the form because the drawer is drawn anew: `adjustmentForm` reads it each time to
 * decide which fields to show.
 */
let chosenAction: string | undefined;
/** As the drawer shows it: the server refuses if it is another by now. Only then it is read again. */
let adjusting: Membership | undefined;

export function startMemberships() {
  onConsole("click", "[data-phase6-memberships-open]", () => membershipsPage.open({ offset: 0 }));
  onConsole("click", "[data-phase6-membership-adjust]", ({ dataset }) => {
    const [list, plans] = membershipsPage.value ?? [];
    // Assigned before the check, so a click whose row is gone also clears the former one.
    adjusting = list?.items[Number(dataset.phase6MembershipAdjust)];
    if (!adjusting || !plans) return;
    // Reset at each opening, so that a choice made for one user does not decide the fields shown
    // for the next.
    chosenAction = "extend";
    openDrawer({
      title: () => "调整会员实例",
      // The membership is looked up at each drawing and can be replaced after a refusal. The plans
      // stay those of the moment of the click.
      draw: () => adjusting && adjustmentForm(adjusting, plans.items),
    });
  });
  onConsole("change", "[data-phase6-membership-adjust-form]", (form) => {
    // The choice has to be stored before the redraw, since the redraw shows and hides fields by
    // it.
    chosenAction = textsOf(form).action;
    redrawNow();
  });
  onConsole("click", "[data-phase6-membership-history]", ({ dataset }) =>
    openHistory(dataset.phase6MembershipHistory),
  );
}

function openHistory(id = "") {
  openDetailDrawer({
    title: "会员实例调整历史",
    ask: () => api("GET /admin/memberships/:id/history", { id, query: historyQuery }),
    draw: ({ items }) => [
      warning("历史快照不可修改或删除。"),
      listOr(
        items,
        ({ action, reason, admin, createdAt, beforeSnapshot: before, afterSnapshot: after }) =>
          card(
            { title: `${action} · ${reason}`, note: `${actorText(admin)} · ${timeText(createdAt)}` },
            json({ before, after }),
          ),
        "暂无会员调整历史",
      ),
    ],
  });
}

/**
 * One draft for each user, whatever the action, so the reason belongs to the same draft when the
 * administrator switches from one action to another.
 */
const draftOf = (userId: string) => `membership ${userId}`;

/**
 * Without an expiry only the plan's id is shown. With one, the time follows after "至".
 */
const standingOf = ({ planId, expiresAt }: Membership) =>
  `${planId}${expiresAt ? ` · 至 ${timeText(expiresAt)}` : ""}`;

function adjustmentForm(membership: Membership, plans: MembershipPlan[]) {
  const { user, revision } = membership;
  // Disabled plans and `free` cannot be chosen as a target. If the user's present plan is one of
  // these, it is not among the options either.
  const offered = planChoices(plans.filter(({ enabled, planId }) => enabled && planId !== "free"));
  // Hidden fields are disabled too: else a wrong value in one makes the browser refuse the form without a word.
  const onlyFor = (action: string, mark: string, caption: string, control: (state: string) => Markup) => {
    // With "extend" chosen, the days field is usable while plan and expiry are both hidden and
    // disabled. With "set_plan" it is the other way round, and with any other action all three are
    // off.
    const isHidden = action !== chosenAction;
    return html`<label class="kvl-admin-field field ${isHidden && "hidden"}" ${mark}>${caption}${control(isHidden ? "disabled" : "")}</label>`;
  };
  return [
    warning("调整会冻结当前权益快照，但不会补发赠送库存；历史任务、报名和订单继续使用原快照。"),
    actionForm(
      html`data-phase6-membership-adjust-form data-user-id="${user.id}" data-revision="${revision}"`,
      "确认真实调整",
      fixedField("用户", "user", userText(user)),
      fixedField("当前会员", "membership", standingOf(membership)),
      fields.choice("调整动作", "action", membershipChanges),
      onlyFor(
        "extend",
        "data-phase6-membership-days",
        "延长天数",
        (state) => html`<input name="days" value="30" ${wholeNumber(1, 3650)} ${state}>`,
      ),
      onlyFor(
        "set_plan",
        "data-phase6-membership-plan",
        "目标档位",
        (state) => html`<select name="planId" ${state}>${options(offered, membership.planId)}</select>`,
      ),
      onlyFor(
        "set_plan",
        "data-phase6-membership-expiry",
        "到期时间",
        (state) => html`<input name="expiresAt" ${dateAndTime()} ${state}>`,
      ),
      reasonField(draftOf(user.id)),
    ),
  ];
}

export const membershipActions: Action[] = [
  { control: "[data-phase6-membership-adjust-form]", on: "submit", run: adjust },
];

/**
 * What is written comes from the form: its data attributes give the user and the revision.
 * `adjusting` only supplies the lines for the confirmation and may be undefined there.
 */
async function adjust(form: HTMLElement) {
  const { userId: id = "", revision } = form.dataset;
  const { action, days, planId = "", expiresAt = "", reason = "" } = textsOf(form);
  // Checked before `change` is built, because that step turns the typed time into an instant and
  // needs one to be there. The other actions have no expiry to fill in.
  if (action === "set_plan" && !expiresAt) return notify("纠正档位必须填写到期时间");
  // Each branch carries only the fields of its own action, and the literal `action` lets
  // TypeScript tell them apart further down. Whatever is neither "set_plan" nor "extend" is
  // treated as "expire". Days are cut to a whole number, so "30" becomes 30.
  const change =
    action === "set_plan"
      ? ({ action, planId, expiresAt: instantOf(expiresAt) } as const)
      : action === "extend"
        ? ({ action, days: Math.trunc(Number(days)) } as const)
        : ({ action: "expire" } as const);
  const question = `确认对该用户执行“${membershipChanges[change.action]}”吗？此操作不会自动赠送推广库存。${change.action === "expire" ? "会员立即失效，已付费用不会退回。" : ""}`;
  // Lines that do not apply are left as false or undefined in the list. Ending a membership adds
  // no line here, as its consequence is already part of the question.
  const concern = [
    adjusting && `用户：${userText(adjusting.user)}`,
    adjusting && `当前会员：${standingOf(adjusting)}`,
    change.action === "extend" && `延长天数：${change.days}`,
    change.action === "set_plan" && `目标档位：${planId} · 至 ${timeText(change.expiresAt)}`,
  ];
  if (!confirm(withConcern(question, ...concern))) return;
  // Noted before the request starts, so that the tidy-up closes the drawer this form was in, even
  // if another has been opened since.
  const drawer = shownDrawer();
  const wish = { ...change, reason, expectedRevision: Number(revision) };
  const readRow = async () => {
    await membershipsPage.read();
    const now = membershipsPage.value?.[0].items.find(({ user }) => user.id === id);
    // Replaced only if the user is still in the list and the drawer is still about that user.
    // Otherwise a late reply could put one user's membership into a drawer opened for another.
    if (now && adjusting?.user.id === id) adjusting = now;
    redraw();
  };
  const tidyUp = () => {
    closeDrawer(drawer);
    void refresh(membershipsPage, ownCommerce);
  };
  // The scope contains the whole wish, so a different reason, action or expected revision makes a
  // different scope.
  const write = {
    prefix: "admin-membership",
    scope: [id, wish],
    name: "会员调整",
    draft: draftOf(id),
    tidyUp,
  };
  await readAgainIfRefused(
    { read: readRow },
    keyedWrite(write, (idempotencyKey) =>
      api("POST /admin/memberships/:id/adjustments", { id, body: { ...wish, idempotencyKey } }),
    ),
  );
  tidyUp();
  notify("会员实例已按真实修订号调整");
}
