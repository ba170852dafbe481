import { recommendationDays } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import { isAhead } from "../../rules/deadlines";
import { ownCommerce } from "../client/account";
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import { refresh } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { stockOf } from "../commerce/holdings";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { dateTimeText } from "../common/time-text";
import { ownTask, ownTaskSource, takeOwnTask } from "../publisher/own-tasks";
import { confirmButton } from "../publisher/parts";
import { publisherPage } from "../publisher/publisher-page";
import { operateTask } from "../publisher/task-writes";
import { isInFront } from "../publisher/view-states";
import { openCenter } from "../publisher/ways-in";
import { closeDialog, type Dialog, dialogButtons, openDialog } from "../shell/dialog";
import { dotted } from "../shell/dotted";
import { readTogether } from "../shell/lists";
import { inputOf, saveAndLeave, submitButton, switchRow } from "./tool-page";

export function openRecommendation(id: string) {
  publisherPage.open({
    kind: "recommend",
    id,
    title: "推荐悬赏",
    draw: () => drawPage(runsUntil(ownTask(id))),
    foot: () => submitButton("recommend", "保存推荐设置"),
    read: () => readTogether(ownTaskSource(id), ownCommerce),
  });
}

/** Empty while none runs */
const runsUntil = (task: OwnTask | undefined) =>
  task && isAhead(task.recommendationUntil, serverNow()) ? dateTimeText(task.recommendationUntil) : "";

function drawPage(until: string): Markup {
  return html`<p class="workspace-note">推荐悬赏会提高任务在大厅推荐流的曝光排序，费用和库存由平台推广模块统一计算。</p>
${until && html`<p class="note info">推荐进行中，至 ${until}</p>`}
<section class="card stack workspace-form">
  ${switchRow("publisherRecommendEnabled", "加入推荐位", "任务暂停或下架后自动停止", until !== "")}
  <label class="field">推荐时长<select id="publisherRecommendDays">${recommendationDays.map((days) => html`<option value="${days}">${days} 天</option>`)}</select></label>
  <small>${dotted(
    `可用推荐时长 ${stockOf("recommend")} 天`,
    ownCommerce.isRead &&
      stockOf("recommend") === 0 &&
      html`需要时请<button type="button" class="link" data-mine-action="support">联系客服</button>`,
  )}</small>
</section>`;
}

/** While one runs, saving either spends further days or loses those that are left: then it asks first. */
export function saveRecommendation(task: OwnTask) {
  const isWanted = inputOf("publisherRecommendEnabled").checked;
  const days =
    recommendationDays.find((days) => String(days) === inputOf("publisherRecommendDays").value) ?? 1;
  const save = () => (isWanted ? recommend(task, days) : stopRecommending(task));
  const until = runsUntil(task);
  if (!until) return save();
  const [title, text, button] = isWanted
    ? ["延长推荐", `将再使用 ${days} 天推荐时长，顺延在其后。`, "确认延长"]
    : ["停止推荐", "停止后剩余的推荐时长不会退回。", "确认停止"];
  const draw = () =>
    html`<p>当前推荐至 ${until}。${text}</p>${dialogButtons(confirmButton(task, "recommend-confirm", button))}`;
  async function confirm(dialog: Dialog) {
    try {
      await save();
    } catch (error) {
      if (isRefusal(error) && error.code === "VERSION_CONFLICT") {
        // What the dialog says has changed on another device.
        closeDialog(dialog);
        void refresh(ownTaskSource(task.id));
      }
      throw error;
    }
    closeDialog(dialog);
  }
  openDialog({ title, draw, confirm });
}

function recommend(task: OwnTask, days: (typeof recommendationDays)[number]) {
  const view = publisherPage.shown();
  const tidyUp = () => isInFront(view) && openCenter("tasks");
  const write = () =>
    operateTask(
      task,
      { prefix: "recommend", scope: [days, task.recommendationUntil], name: `推荐（${days}天）`, tidyUp },
      ({ idempotencyKey }) =>
        api("POST /publisher/tasks/:id/recommendation", {
          id: task.id,
          body: { days, expectedUntil: task.recommendationUntil, idempotencyKey },
        }),
    );
  return saveAndLeave(write, `推荐位已真实开通 ${days} 天`);
}

function stopRecommending({ id, recommendationUntil }: OwnTask) {
  const query = { expectedUntil: recommendationUntil ?? undefined };
  const write = () =>
    api("DELETE /publisher/tasks/:id/recommendation", { id, query }).then(({ task }) => takeOwnTask(task));
  const hasStopped = () => runsUntil(ownTask(id)) === "";
  return saveAndLeave(() => writeOrCheck(write(), ownTaskSource(id), hasStopped), "推荐展示已停止");
}
