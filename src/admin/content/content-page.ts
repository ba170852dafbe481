/*
 * Runs the console page that lists, filters, edits and creates content items. Each read of the
 * list draws a row and an editor form per item, with the creation form in a card of its own.
 * Clicks unfold an editor or open the version history in the drawer. Submits go through
 * contentActions to save or create, which build the body from the form, ask for confirmation where
 * needed, write under an idempotency key and then read the list again. The `versions` variable
 * carries the last opened history from one click to the next.
 */
import type { AdminContent } from "../../../contract/admin/content";
import { api, type QueryOf } from "../../client/api";
import type { Action } from "../../client/area";
import { isBegun } from "../../client/form-drafts";
import { keyedWrite } from "../../client/keyed-writes";
import { html } from "../../common/markup";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import { openDetailDrawer, openDrawer } from "../frame/drawer";
import {
  areChangesMeant,
  choiceOf,
  isUnfolded,
  readAfterSaving,
  readAgainIfRefused,
  unfold,
} from "../frame/editors";
import { choiceFilter, filterForm, textFilter, textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, firstPage, listOr, pager, row, rowButton } from "../frame/parts";
import { withConcern } from "../frame/questions";
import { json } from "../frame/records";
import { joined, labelOf, statusLabel, timeText, whoText } from "../frame/texts";
import {
  atOnceText,
  audienceNames,
  contentDraft,
  contentForm,
  contentOf,
  typeNames,
  waitingText,
} from "./content-form";

type Filters = QueryOf<"GET /admin/content">;

export const contentPage = consolePage({
  mode: "content",
  loading: "正在读取内容与公告的真实数据…",
  first: firstPage,
  ask: (query: Filters) => api("GET /admin/content", { query }),
  controls: filters,
  // Whether an editor is open is read from the page state by its draft key, so a redraw keeps
  // unfolded items unfolded.
  draw: ({ items, total }, state) => [
    card(
      { title: "内容库", note: "草稿、计划发布、已发布和已下架内容均保留不可变版本", tag: `${total} 条` },
      filters(state),
      listOr(items, (item) => itemBlock(item, isUnfolded(state, contentDraft(item.id))), "暂无匹配内容"),
      pager("content", state, total),
    ),
    card(
      { title: "新建内容", note: "默认保存草稿；勾选发布后按计划时间决定立即或定时生效", tag: "API 写入" },
      contentForm(),
    ),
  ],
});

/**
 * Draws the current values back into the fields, so the form still shows what the list was
 * narrowed by. Status codes become pairs of code and label, while typeNames is passed as it is.
 */
function filters({ q, type, status }: Filters) {
  const statuses = ["draft", "scheduled", "published", "unpublished"];
  return filterForm(
    "data-phase6-admin-content-filter",
    textFilter("q", "标题、摘要或唯一标识", q),
    choiceFilter("type", "全部类型", typeNames, type),
    choiceFilter(
      "status",
      "全部状态",
      statuses.map((code) => [code, statusLabel(code)]),
      status,
    ),
  );
}

/**
 * The editor is part of the markup even while folded and differs only by the "hidden" class. The
 * planned time is shown whenever one is stored, whatever the status, so a published item may still
 * carry it.
 */
function itemBlock(item: AdminContent, isEdited: boolean) {
  const { id, title, version, type, audience, status, scheduledPublishAt } = item;
  const planned = scheduledPublishAt ? ` · 计划 ${timeText(scheduledPublishAt)}` : "";
  return html`${row(
    `${title} · v${version}`,
    `${joined(labelOf(typeNames, type), labelOf(audienceNames, audience), statusLabel(status))}${planned}`,
    [
      rowButton("编辑", "data-phase6-content-toggle", id),
      rowButton("版本", "data-phase6-content-versions", id),
    ],
  )}<div class="kvl-admin-editor ${!isEdited && "hidden"}" data-phase6-content-editor="${id}">${contentForm(item)}</div>`;
}

/** Those in the drawer, which was opened last */
let versions: ReturnType<typeof openVersions> | undefined;

export function startContentPage() {
  onConsole("click", "[data-phase6-content-toggle]", ({ dataset }) =>
    unfold(contentPage.state, contentDraft(dataset.phase6ContentToggle)),
  );
  // Keeps the source of the newest history. Opening another item's history replaces it, so a later
  // snapshot click searches the list opened last.
  onConsole("click", "[data-phase6-content-versions]", ({ dataset }) => {
    versions = openVersions(dataset.phase6ContentVersions);
  });
  onConsole("click", "[data-phase6-content-version-detail]", ({ dataset }) => {
    // Data attributes are strings, so "3" must become 3 before the strict comparison can match.
    // With no history opened or none read yet, the search gives undefined and the click does
    // nothing.
    const shown = versions?.value?.items.find(
      ({ version }) => version === Number(dataset.phase6ContentVersionDetail),
    );
    // The snapshot came with the history, so no further request is needed. It takes the drawer
    // over from the list.
    if (shown) openDrawer({ title: () => "版本快照", draw: () => json(shown.snapshot) });
  });
}

/**
 * Gives back the source behind the drawer, so that its items can be searched after they have been
 * read.
 */
function openVersions(id = "") {
  return openDetailDrawer({
    title: "内容版本历史",
    loading: "正在读取不可变版本…",
    ask: () => api("GET /admin/content/:id/versions", { id }),
    draw: ({ items }) =>
      html`<section class="kvl-admin-card">${items.map(({ version, actor, createdAt }) =>
        row(
          `版本 ${version}`,
          `${actor ? whoText(actor) : "管理员 · ------"} · ${timeText(createdAt)}`,
          rowButton("快照", "data-phase6-content-version-detail", version),
        ),
      )}</section>`,
  });
}

/**
 * A form with data-id matches both selectors, so the narrower one stands first.
 */
export const contentActions: Action[] = [
  { control: "[data-phase6-admin-content-form][data-id]", on: "submit", run: save },
  { control: "[data-phase6-admin-content-form]", on: "submit", run: create },
];

async function save(form: HTMLElement) {
  const { id = "", version } = form.dataset;
  // The stored item comes from the list in memory. If that list no longer holds it, nothing is
  // sent.
  const item = contentPage.value?.items.find((item) => item.id === id);
  if (!item) return;
  // The expected version comes from the form, not from the list: a form drawn from version 3 sends
  // 3 even if the item in memory is already at 4.
  const wish = { ...contentOf(form, item), expectedVersion: Number(version) };
  // Both texts are worked out from the same wish that is sent, so the question matches the write.
  // They exclude each other: one needs a time still ahead, the other speaks of what happens at
  // once.
  if (!areChangesMeant(form, item.title, atOnceText(wish, item), waitingText(wish, item))) return;
  await readAgainIfRefused(
    contentPage,
    keyedWrite({ prefix: "content-update", scope: [id, wish] }, (idempotencyKey) =>
      api("PATCH /admin/content/:id", { id, body: { ...wish, idempotencyKey } }),
    ),
  );
  notify("内容新版本已保存");
  // Started without waiting, so that the folding below is settled before the new reading arrives.
  const reading = readAfterSaving(contentPage, form);
  // Words that are still on offer stay in sight.
  unfold(contentPage.state, contentDraft(id), isBegun(contentDraft(id)));
  // Holds the action open until the list has been read again.
  await reading;
}

/**
 * Adds the type, which contentOf omits, and falls back to an announcement when the field holds no
 * known code.
 */
async function create(form: HTMLElement) {
  const wish = { ...contentOf(form), type: choiceOf(typeNames, textsOf(form).type) ?? "announcement" };
  // Without a stored item only a publishing time that has already passed gives a text. Publishing
  // with the time left empty, or keeping a draft, therefore goes ahead without a question.
  const atOnce = atOnceText(wish);
  if (atOnce && !confirm(withConcern(`确认创建“${wish.title}”吗？`, atOnce))) return;
  // The draft key is named here so that the write is tied to the words of the creation form.
  await keyedWrite(
    { prefix: "content-create", scope: ["new", wish], draft: contentDraft() },
    (idempotencyKey) => api("POST /admin/content", { body: { ...wish, idempotencyKey } }),
  );
  notify("内容已创建");
  await readAfterSaving(contentPage, form);
}
