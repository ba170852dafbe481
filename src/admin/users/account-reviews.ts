/*
 * Settles a pending identity check or payout binding from the approve and reject buttons of the
 * users page. One handler serves both kinds and both decisions: it reads them from the button,
 * asks for a reason if it is a rejection, has the question confirmed, sends a keyed write and
 * reads the users page again.
 */
import { api } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { notify } from "../../shell/toast";
import { readAgainIfRefused } from "../frame/editors";
import { aboutOf, answerTo, forgetAnswers, withConcern } from "../frame/questions";
import { usersPage } from "./users-page";

const kinds = {
  identity: {
    name: "实名认证",
    route: "POST /admin/identity-verifications/:id/review",
    approved: "通过后姓名不能再更改。",
  },
  binding: { name: "收款绑定", route: "POST /admin/bindings/:id/review", approved: "" },
} as const;

export const accountReviewActions: Action[] = [{ control: "[data-phase6-admin-review]", run: review }];

async function review(button: HTMLElement) {
  const { phase6AdminReview, id = "", decision } = button.dataset;
  const kind = phase6AdminReview === "identity" ? "identity" : "binding";
  const approves = decision === "approve";
  const reason = approves ? "" : answerTo(button, "请输入驳回原因（必填）");
  // The reason of an approval is empty on purpose and passes; an empty one on a rejection ends
  // here, before anything is sent.
  if (!approves && !reason) return notify("驳回复核必须填写原因");
  const verb = approves ? "通过" : "驳回";
  const question = `确认${verb}这项${kinds[kind].name}申请吗？${approves ? kinds[kind].approved : ""}`;
  if (!confirm(withConcern(question, aboutOf(button)))) return;

  // A reason exists only on a rejection. The same object goes into the write's scope and into the
  // request body, so the two cannot disagree.
  const verdict = approves ? { decision: "approve" as const } : { decision: "reject" as const, reason };
  const write = {
    prefix: `admin-${kind}-review`,
    scope: [id, verdict],
    name: `${kinds[kind].name}复核`,
    tidyUp: usersPage.read,
  };
  const { replayed } = await readAgainIfRefused(
    usersPage,
    keyedWrite(write, (idempotencyKey) =>
      api(kinds[kind].route, { id, body: { ...verdict, idempotencyKey } }),
    ),
  );
  // Comes after the write, so one that throws does not get as far as dropping the typed reason
  // here.
  forgetAnswers(button);
  notify(`${verb}成功${replayed ? "（幂等重放）" : ""}`);
  await usersPage.read();
}
