/*
 * Runs the console's global search and shows the matching users, tasks and violation cases on one
 * page. Submitting the search form opens the page with the text as its state, and that state
 * becomes the query. Users come with buttons for their details and for dispositions, while tasks
 * and cases are for reading only.
 */
import { api } from "../../client/api";
import { html } from "../../common/markup";
import { onConsole } from "../frame/console";
import { textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, listOr, row, rowButton } from "../frame/parts";
import { pill } from "../frame/records";
import { whoText } from "../frame/texts";
import { dispositionButtons } from "../users/dispositions";

export function startSearch() {
  onConsole("submit", "[data-admin-global-search]", (form) => {
    const { q } = textsOf(form);
    // An empty text opens nothing, so the page shown before stays as it is.
    if (q) searchPage.open({ q });
  });
}

const publisherText = ({ displayName, publicId }: { displayName: string; publicId: string }) =>
  `发布者 ${displayName}（${publicId}）`;

const searchPage = consolePage({
  mode: "users",
  loading: "正在读取全局搜索的真实数据…",
  first: { q: "" },
  // The request is limited to 8, while the tag shows the `total` the server reports, so the tag
  // can be higher than the number of rows.
  ask: ({ q }: { q: string }) => api("GET /admin/search", { query: { q, limit: 8 } }),
  draw: ({ query, total, groups: { users, tasks, violationCases } }) =>
    card(
      {
        title: `“${query}”的全局检索结果`,
        note: "用户、任务与违规案件均由后台实时检索；任务与案件结果不展示手机号",
        tag: `${total} 条`,
      },
      html`<h4>用户</h4>`,
      listOr(
        users,
        (user) =>
          row(whoText(user), `${user.phone} · ${user.role} · ${user.status}`, [
            rowButton("查看详情", "data-phase6-admin-user-detail", user.id),
            dispositionButtons(user, "违规历史", "用户处置"),
          ]),
        "无匹配用户",
      ),
      html`<h4>任务</h4>`,
      listOr(
        tasks,
        ({ title, bountyName, publisher, status }) =>
          row(`${title} · ${bountyName}`, `${publisherText(publisher)} · ${status}`, pill("任务")),
        "无匹配任务",
      ),
      html`<h4>违规案件</h4>`,
      listOr(
        violationCases,
        ({ caseNo, task, code, publisher, status }) =>
          row(`${caseNo} · ${task.title}`, `${code} · ${publisherText(publisher)}`, pill(status)),
        "无匹配违规案件",
      ),
    ),
});
