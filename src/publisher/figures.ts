import { api } from "../client/api";
import { paged } from "../client/paged";
import { html, type Markup } from "../common/markup";

/** What the overview and the data view are drawn from: the sums, a line for each task, the last operations. */
export const figures = paged(async ({ before }) => {
  const { tasks, ...rest } = await api("GET /publisher/figures", { query: { before } });
  return { ...rest, items: tasks };
});

const modes = { overview: "总览", tasks: "我的发布", reviews: "待我审核", data: "发布数据" };

export function modeTabs(shown: keyof typeof modes): Markup {
  return html`<nav class="tabs" aria-label="发布管理分类">${Object.entries(modes).map(
    ([mode, name]) =>
      html`<button type="button" class="${mode === shown && "on"}" aria-pressed="${String(mode === shown)}" data-publisher-mode="${mode}">${name}</button>`,
  )}</nav>`;
}

export const createButton = () =>
  html`<button type="button" id="publisherCreateButton" data-publisher-action="create">发布任务</button>`;
