/*
 * Acts on the member behind a submission: opens the task chat with him, or bars and readmits him.
 * Both ways need the member's account id, and both fail with the same message when the submission
 * has none.
 */
import type { Id } from "../../contract/common";
import { openTaskChat } from "../chat/chat-screen";
import { api } from "../client/api";
import { refresh } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { icon } from "../common/dom";
import { html } from "../common/markup";
import { barredMembers, isBarred, readmit } from "../publisher/barred-members";
import { memberName, memberNumber, type Submission } from "../publisher/submissions";
import { closeDialog, dialogButtons, openDialog } from "../shell/dialog";
import { notify } from "../shell/toast";

export function accountOf({ memberId }: Submission): Id<"user"> {
  if (!memberId) throw new Error("未找到会员真实账号");
  return memberId;
}

/**
 * Not async, so a missing account throws at once instead of rejecting; callers need the call
 * itself inside their `try`. A demonstration shows a notice and never uses `openBeneath`.
 */
export const chatWithMember = (submission: Submission, openBeneath?: () => void) =>
  __DEMONSTRATION__
    ? notify("当前会话暂时无法打开")
    : openTaskChat(submission.taskId, accountOf(submission), "publisher-chat", openBeneath);

/** Barring is asked about, lifting is done at once. */
export async function toggleBarred(submission: Submission) {
  // Taken before the question, so a missing account fails before a dialog opens. The request uses
  // this id, whereas the text and button carry the member number.
  const id = accountOf(submission);
  if (isBarred(id)) return readmit(id).then(() => notify("已解除真实黑名单"));
  const draw = () => html`<i class="glyph review-mark">${icon("alert")}</i>
<p><b>${memberName(submission)} · 用户ID ${memberNumber(submission)}</b><br>拉黑后，该会员将不能再报名你发布的任务。当前审核结果不会因此自动改变。</p>
${dialogButtons(html`<button type="button" class="btn danger" data-publisher-dialog="blacklist" data-member-id="${memberNumber(submission)}">确认拉黑</button>`)}`;
  openDialog({
    title: "确认拉黑该会员？",
    draw,
    confirm: async (dialog) => {
      const body = { reason: "发布者任务风控" };
      await writeOrCheck(api("PUT /blacklist/:id", { id, body }), barredMembers, () => isBarred(id));
      closeDialog(dialog);
      notify("已加入真实黑名单");
      // Runs on after the dialog has closed and the notice is shown; neither waits for the list.
      void refresh(barredMembers);
    },
  });
}
