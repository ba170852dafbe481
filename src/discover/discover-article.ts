/*
 * Opens one post as a service page and turns the reply into an intro, sections and a few related
 * tasks. The post and its tasks come in one request, and the tasks pass through readTasks on the
 * way. The reading is wrapped, so that a post found to be gone on the first try closes its page
 * and leaves a message.
 */
import type { ReadPost } from "../../contract/discover";
import type { Reply } from "../../contract/endpoint";
import { api } from "../client/api";
import { isGone } from "../client/api-error";
import { remote } from "../client/remote";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { whenRead } from "../shell/lists";
import { openService, servicePage } from "../shell/service-page";
import { notify } from "../shell/toast";
import { blockedTaskIds } from "../tasks/task-marks";
import { readTasks } from "../tasks/tasks";
import { taskLink } from "./discover-cards";

const KIND = "discover-article";
const MOST_RELATED = 4;

export function openArticle(id: string) {
  const article = remote(
    () => readTasks(api("GET /discover/posts/:id", { id }), ({ relatedTasks }) => relatedTasks),
    null,
  );
  async function read() {
    try {
      await article.read();
    } catch (error) {
      // Once the article has been read, a later failure is passed on and the page stays. Errors
      // other than a gone post are also left to the caller.
      if (article.isRead || !isGone(error)) throw error;
      // The user may have moved on while the request ran, so going back is right only if this very
      // article is still the page on show. Otherwise some other page would be closed.
      const shown = servicePage.shown();
      if (shown?.kind !== KIND || shown.id !== id) return;
      servicePage.back();
      notify(statusMessage(error));
    }
  }
  openService({
    kind: KIND,
    id,
    title: "文章详情",
    read,
    // The copy is made at each drawing, so it holds the state of that moment, with the wrapped
    // read in place of the remote's own.
    draw: () => whenRead({ ...article, read }, () => html`${article.value && articlePage(article.value)}`),
  });
}

function articlePage({ post, relatedTasks }: Reply<typeof ReadPost>): Markup {
  const blocked = blockedTaskIds();
  // The map drops repeated ids: a, b, a gives a, b, with the later a kept. Blocked tasks go before
  // the cut, so they do not use up one of the four places.
  const tasks = [...new Map(relatedTasks.map((task) => [task.id, task])).values()]
    .filter(({ id }) => !blocked.has(id))
    .slice(0, MOST_RELATED);
  const { title, content, payload = {} } = post;
  const { article = {} } = payload;
  // Only what has a heading and a text is a section.
  const told = (article.sections ?? []).filter(([, body]) => typeof body === "string");
  const sections = told.length > 0 ? told : [["攻略内容", content || "当前攻略暂未填写正文。"]];
  // The post's content serves as intro only when there are real sections. Without them it is
  // already the text of the fallback section and would appear twice.
  const intro = article.intro || payload.intro || (told.length > 0 && content);
  return html`<header class="kvl-real-card article">
  <i class="tag"># ${article.tag || payload.tag || "任务攻略"}</i>
  <h2>${title || "文章详情"}</h2>
  ${intro && html`<p class="copy">${intro}</p>`}
</header>
<article class="kvl-real-card article">${sections.map(([heading, body]) => html`<h3>${heading}</h3><p class="copy">${body}</p>`)}</article>
<section class="kvl-real-card">
  <header class="head"><h3>文章相关任务</h3><small>实时读取当前任务</small></header>
  ${
    tasks.length > 0
      ? tasks.map((task) => taskLink(task, html`data-kvl-discover-task="${task.id}"`))
      : html`<p class="kvl-real-empty">当前暂无可展示任务</p>`
  }
</section>`;
}
