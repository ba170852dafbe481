/*
 * Builds the form for one content item, reads it back as typed values and words the warnings that
 * belong to them. contentForm fills the fields from an item, or with defaults for a new one. After
 * a submit, contentOf turns the field texts into a write body, and atOnceText and waitingText
 * judge that body against the stored item. Both measure the publishing time against serverNow(),
 * and give false when there is nothing to tell.
 */
import type { AdminContent } from "../../../contract/admin/content";
import { isAhead } from "../../../rules/deadlines";
import { olderWords } from "../../client/form-drafts";
import { html } from "../../common/markup";
import { serverNow } from "../../common/server-time";
import { choiceOf, dateAndTime, fieldsOf, saveButton, wholeNumber } from "../frame/editors";
import { instantOf, localMinute } from "../frame/exact-texts";
import { textsOf } from "../frame/forms";
import { timeText } from "../frame/texts";

export const typeNames = { announcement: "平台公告", rule: "平台规则", violation_notice: "违规公示" };
export const audienceNames = { all: "全体用户", member: "接单会员", publisher: "悬赏主" };

/**
 * One key per item joins the form's data-draft, its unfolded state and its stored words. A missing
 * id gives "content new", the key of the creation form.
 */
export const contentDraft = (id = "new") => `content ${id}`;

/** Without an item it makes a new one. */
export function contentForm(item?: AdminContent) {
  const fields = fieldsOf(item?.id ?? "new");
  const draft = contentDraft(item?.id);
  return html`<form class="kvl-admin-form-grid" data-phase6-admin-content-form data-draft="${draft}" ${item && html`data-id="${item.id}" data-version="${item.version}" data-draft-version="${item.version}"`}>${[
    fields.choice("内容类型", "type", typeNames, item?.type, item && html`disabled`),
    fields.choice("展示对象", "audience", audienceNames, item?.audience),
    fields.input(
      "唯一标识",
      "slug",
      item?.slug ?? "",
      html`required pattern="[a-z0-9\\-]{3,100}" title="3至100位小写字母、数字或连字符"`,
    ),
    fields.input("排序", "sortOrder", item?.sortOrder ?? 0, wholeNumber(-10_000, 10_000)),
    fields.input("标题", "title", item?.title ?? "", html`required maxlength="200"`, "wide"),
    fields.input("摘要", "summary", item?.summary ?? "", html`maxlength="500"`, "wide"),
    fields.text("正文", "content", item?.content ?? "", html`required rows="6"`),
    fields.input("计划发布时间", "scheduledPublishAt", localMinute(item?.scheduledPublishAt), dateAndTime()),
  ]}<div class="checks">${fields.tick("发布（未来时间则定时发布）", "published", item?.published ?? false)}</div>${olderWords(draft)}${saveButton(item ? "保存新版本" : "创建内容")}</form>`;
}

/** What the changed fields do not tell. A time that has come since it was stored has done its work. */
export function atOnceText(
  { published, scheduledPublishAt: time }: ReturnType<typeof contentOf>,
  item?: AdminContent,
): string | false {
  // True only for a stored item, so without one the next two checks give false.
  const isPlanned = item?.status === "scheduled";
  if (!published) return isPlanned && "此前如有已公开的文字，也将立即下架";
  if (time === null) return isPlanned && "没有计划发布时间：内容将立即公开";
  // A stored time of 10:00 sent back unchanged at 11:00 raises no warning, while 10:30 newly typed
  // at 11:00 does.
  const isTyped = time !== item?.scheduledPublishAt;
  return isTyped && !isAhead(time, serverNow()) && "计划发布时间已过：内容将立即公开";
}

/** The form shows the newest version. While that is only planned, readers have the one before it, if any. */
export const waitingText = (
  { published, scheduledPublishAt: time }: ReturnType<typeof contentOf>,
  item: AdminContent,
): string | false =>
  published &&
  item.status === "scheduled" &&
  isAhead(time, serverNow()) &&
  `新的文字 ${timeText(time)} 起公开；此前如有已公开的文字，保持不变`;

/**
 * The type is left out: it is disabled on a stored item, and creation reads it separately. A tick
 * counts by the presence of its name, since browsers do not submit an unticked box. An empty time
 * becomes null, which means no plan.
 */
export function contentOf(form: HTMLElement, item?: AdminContent) {
  const { slug = "", title = "", summary = "", content = "", scheduledPublishAt, ...texts } = textsOf(form);
  return {
    audience: choiceOf(audienceNames, texts.audience) ?? "all",
    ...{ slug, title, summary, content },
    published: "published" in texts,
    sortOrder: Number(texts.sortOrder),
    scheduledPublishAt: scheduledPublishAt ? instantOf(scheduledPublishAt, item?.scheduledPublishAt) : null,
  };
}
