/*
 * Holds the platform's own posts as rows ready to insert. article() turns a number into a fixed id
 * and a date into ten in the morning, China time: number 1 of 2026-08-08 gets an id ending in
 * 000000000001 and 02:00 UTC. fillStartingData skips rows that are there already, so a number must
 * not be used twice, and a text edited here does not reach a database that has the post.
 */
import type { Id } from "../../contract/common";
import { RESUBMIT_HOURS } from "../../rules/deadlines";
import type { discoverPosts } from "../database/schema";

/**
 * The insert type of the table, so a post that no longer fits the schema fails to compile.
 */
type Post = typeof discoverPosts.$inferInsert;

/** A fixed id: a second start finds the post by it. */
const article = (number: number, date: string, post: Omit<Post, "id">): Post => ({
  id: `0198c000-0000-7000-8000-${String(number).padStart(12, "0")}` as Id<"post">,
  publishedAt: new Date(`${date}T10:00:00+08:00`),
  ...post,
});

/** What the platform itself writes for the discover tab. */
export const articles: Post[] = [
  article(1, "2026-08-08", {
    type: "guide",
    title: "第一次接单，从哪里开始",
    content: "选任务、看要求、交截图，三步完成第一单。",
    payload: {
      presentation: "article",
      channels: ["推荐", "攻略"],
      icon: "🌱",
      tag: "新手上路",
      intro: "选任务、看要求、交截图，三步完成第一单。",
      article: {
        sections: [
          [
            "先选简单的",
            "在任务大厅点“类型”，选“简单帮忙”，从步骤少、名额多的任务做起。带“快审”标志的任务审核更快。",
          ],
          ["看完再报名", "报名后开始计时。先确认设备、地区和注册要求符合自己的情况。"],
          ["截图要完整", "按示例截取整个画面，保留能证明完成的编号或时间，不要裁剪和涂改。"],
        ],
      },
    },
  }),
  article(2, "2026-08-14", {
    type: "guide",
    title: "提交总被驳回？先检查这四点",
    content: "多数驳回都能避免。提交前花半分钟检查一遍。",
    payload: {
      presentation: "article",
      channels: ["推荐", "攻略"],
      icon: "🔍",
      tag: "高通过技巧",
      intro: "多数驳回都能避免。提交前花半分钟检查一遍。",
      article: {
        sections: [
          ["步骤是否做全", "对照任务步骤逐条确认，尤其是停留时间和完成次数。"],
          ["截图是否对应", "每一步的截图要放在对应位置，画面里能看到要求的内容。"],
          ["信息是否一致", "填写的手机号、用户编号要与截图中的一致。"],
          ["是否在时限内", `被驳回后有${RESUBMIT_HOURS}小时补充资料，逾期任务单会关闭。`],
        ],
      },
    },
  }),
  article(3, "2026-08-18", {
    type: "notice",
    title: "做任务前请仔细阅读任务要求",
    content: "请从平台任务入口开始操作，按要求提交真实、清晰的验证资料。",
    payload: { channels: ["推荐", "公告"], icon: "📣", tag: "任务避坑" },
  }),
];
