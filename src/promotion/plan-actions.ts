/*
 * Carries out the writes on schedule plans: adding, changing, pausing and deleting. A pressed
 * button leads through `planAction`, which finds the shown planner and the plan concerned, to a
 * keyed write. The plan in the reply is put into the planner's list at once, and afterwards the
 * view is refreshed from the server whatever came of it.
 */
import type { SchedulePlan } from "../../contract/promotion";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { notify } from "../shell/toast";
import { edit, editedPlan, shownPlanner, typedFields } from "./planner";
import type { Planner } from "./planner-view";

export const planActions: Action[] = [
  planAction("save", save),
  planAction("toggle", toggle),
  planAction("delete", remove),
];

function planAction(
  name: string,
  write: (planner: Planner, plan: SchedulePlan | undefined) => Promise<void>,
): Action {
  async function run({ dataset }: HTMLElement) {
    const planner = shownPlanner();
    if (!planner) return;
    try {
      // Saving concerns the plan in the form, and none means a new one. The other buttons sit on a
      // card and name their plan by `data-plan-id`.
      await write(
        planner,
        name === "save" ? editedPlan(planner) : planner.plans.value.find(({ id }) => id === dataset.planId),
      );
    } finally {
      // Runs after a failure too, so a plan that was changed elsewhere meanwhile is read again.
      // Nobody waits for it.
      void refresh(planner.view);
    }
  }
  return { control: `[data-plan-action="${name}"]`, run };
}

async function save(planner: Planner, edited: SchedulePlan | undefined) {
  // `editedId` is kept from before the write. If the user turns to another plan while it runs, the
  // two differ and the form is left alone.
  const { taskId: id, type, editedId } = planner;
  const fields = typedFields(planner);
  const { plan } = edited
    ? await change("save", planner, edited, fields)
    : await keyedWrite(
        { prefix: "schedule-plan-save", scope: [id, type, fields], name: "添加计划" },
        (idempotencyKey) =>
          api("POST /publisher/tasks/:id/schedule-plans", { id, body: { type, ...fields, idempotencyKey } }),
      );
  take(planner, plan);
  // The form turns to a new plan: otherwise what is typed next would overwrite this one.
  if (planner.editedId === editedId) edit(planner, "");
  notify("执行计划已保存到真实后端");
}

async function toggle(planner: Planner, plan: SchedulePlan | undefined) {
  if (!plan) return;
  // Sends the wanted state rather than a request to flip it, so a repeat does not undo the first.
  const { plan: changed } = await change("toggle", planner, plan, { enabled: !plan.enabled });
  take(planner, changed);
  const word = changed.enabled ? "计划已启用" : "计划已暂停";
  notify(__DEMONSTRATION__ ? word : "执行计划状态已更新");
}

async function remove(planner: Planner, plan: SchedulePlan | undefined) {
  if (!plan || !confirm("确认删除这条真实执行计划吗？")) return;
  const { id: planId, version: expectedVersion } = plan;
  await keyedWrite(
    { prefix: "schedule-plan-delete", scope: [planId, expectedVersion], name: "删除计划" },
    (idempotencyKey) =>
      api("DELETE /publisher/tasks/:id/schedule-plans/:planId", {
        id: planner.taskId,
        planId,
        body: { expectedVersion, idempotencyKey },
      }),
  );
  // Filters the list as it stands after the write, which keeps whatever was read in the meantime.
  planner.plans.set(planner.plans.value.filter(({ id }) => id !== planId));
  // The form must not go on editing a plan that is gone.
  if (planner.editedId === planId) edit(planner, "");
  notify("执行计划已删除");
}

function change(
  action: "save" | "toggle",
  { taskId: id }: Planner,
  { id: planId, version: expectedVersion }: SchedulePlan,
  changes: object,
) {
  // With the version in the scope, the same change to a later version counts as a write of its
  // own.
  return keyedWrite(
    { prefix: `schedule-plan-${action}`, scope: [planId, expectedVersion, changes], name: "修改计划" },
    (idempotencyKey) =>
      api("PATCH /publisher/tasks/:id/schedule-plans/:planId", {
        id,
        planId,
        body: { ...changes, expectedVersion, idempotencyKey },
      }),
  );
}

/** A changed plan keeps its place. */
function take({ plans }: Planner, plan: SchedulePlan) {
  // A new plan may already be listed if a read overtook the reply; it is then replaced, not
  // doubled. From [A, B], a changed A gives [A′, B] and a new C gives [A, B, C].
  const isKnown = plans.value.some(({ id }) => id === plan.id);
  plans.set(
    isKnown ? plans.value.map((other) => (other.id === plan.id ? plan : other)) : [...plans.value, plan],
  );
}
