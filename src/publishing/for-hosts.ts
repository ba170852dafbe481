import { taskCategories } from "../../contract/choices";
import type { StepDetail } from "../../contract/tasks";
import { basicsFault, repeatChoices } from "../../rules/publishing-checks";
import { ApiError, isGone, isRefusal } from "../client/api-error";
import { refresh } from "../client/remote";
import { plainAmount } from "../common/typed-amounts";
import { taskForHost } from "../publisher/host-records";
import { ownTask, readOwnTask } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { whenReadAfterWrite } from "../publisher/task-writes";
import { openCenter } from "../publisher/ways-in";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { submissionFault } from "./checks";
import { bodyOf, newForm, newStep, type PublishForm, priceCents, repeatOf, repeats } from "./form";
import { takeShownFields } from "./form-screen";
import { addressForHost } from "./held-pictures";
import { openedForm } from "./kept-forms";
import { removeDraft, saveDraft, submitForReview } from "./requests";
import { tellOfSubmission } from "./sent-forms";
import { returnFromRecharge } from "./submission";
import { openTypePage } from "./type-page";

export const forHosts = {
  korvelOpenPublisherCreate(returnTarget = "close") {
    if (returnTarget === "close") publisherPage.close();
    // A task's management center needs its task: back leads to the one on the screen.
    else if (returnTarget !== "workspace" || !publisherPage.shown()) openCenter(returnTarget);
    openTypePage();
  },
  korvelReadPublisherForm: readForm,
  korvelGetPublisherEditingTaskId: () => openedForm()?.taskId ?? "",
  korvelPublisherRechargeReturned: (result?: { status?: string }) => void returnFromRecharge(result?.status),
  korvelPublisherCreateTask: createTask,
};

function readForm() {
  takeShownFields();
  const form = openedForm();
  if (!form) return null;
  const { totalSlots, stepDetails, ...body } = bodyOf(form);
  return {
    ...body,
    stepDetails: stepDetails.map((step) => ({ ...step, asset: addressForHost(step.asset) })),
    unitReward: priceCents(form) / 100,
    quantity: totalSlots,
    repeatMode: repeats[form.repeat].mode,
    rulesAccepted: form.rulesAccepted,
    templatePreset: "custom",
    reviewMode: "standard",
    qrProtected: true,
    privateNote: ownTask(form.taskId)?.privateNote ?? "",
  };
}

/** What `readForm` gives, or a task; a host may leave out anything. */
type Input = Partial<NonNullable<ReturnType<typeof readForm>> & { totalSlots: number }>;

/** Saves or submits a task without the screen, by the form's own checks and requests. */
async function createTask(input: Input = {}, { submit = false, id = "" } = {}) {
  const taskId = id && (await isOwnTask(id)) ? id : "";
  const form: PublishForm = { ...formOfInput(input), taskId, mode: taskId ? "edit" : "create" };
  if (!submit) {
    const title = form.title.trim() || "未命名草稿";
    const draft = await saveDraft({ ...form, title, bountyName: form.bountyName.trim() || title });
    await refresh(ownTaskCounts);
    return taskForHost(draft);
  }
  const fault = basicsFault(asWished(input, form)) ?? submissionFault(form);
  if (fault) throw new Error(fault.message);
  try {
    const task = await submitForReview(form);
    tellOfSubmission(task);
    await whenReadAfterWrite();
    return taskForHost(task);
  } catch (error) {
    // The host never hears of this draft, so nobody could finish it.
    if (isRefusal(error) && !taskId) await removeDraft(form).catch(() => {});
    throw error;
  }
}

/** Only one that surely names no task of his makes a new one, which is paid for. */
async function isOwnTask(id: string) {
  if (ownTask(id)) return true;
  await readOwnTask(id).catch((error) => {
    if (error instanceof ApiError && !isGone(error)) throw error;
  });
  return ownTask(id) !== undefined;
}

/** The form always has a category: a host has to name it himself. */
const asWished = ({ category }: Input, form: PublishForm) => ({
  ...bodyOf(form),
  category: category?.trim() ? form.category : "",
});

function formOfInput(input: Input): PublishForm {
  const { bountyName = "", title = "", description = "", device = "all", regions = "" } = input;
  const repeat = repeatOf(input.repeatMode ?? "once", input.hideSameBountyAfterCompletion === true);
  const repeatMax = Number(input.repeatMax ?? 0);
  // A host that says "unlimited" need not count, while the server's own tasks have their limit beside the same word.
  const hasNoLimit = input.repeatMode === "unlimited" && !repeatChoices.unlimited.includes(repeatMax);
  const quantity = String(input.quantity ?? input.totalSlots ?? "");
  return {
    ...newForm(taskCategories.find((name) => name === input.category) ?? "其他"),
    bountyName,
    title,
    description,
    device,
    regions: input.regionMode === "specified" ? regions.trim() || " " : "",
    submitLimitMinutes: input.submitLimitMinutes || 60,
    reviewLimitMinutes: input.reviewLimitMinutes || 60,
    repeat,
    repeatMax: repeats[repeat].mode === "once" ? 1 : hasNoLimit ? 0 : repeatMax,
    unitReward: String(input.unitReward ?? ""),
    // People see what the form's field makes of half a slot; a host would pay for a number that it never gave.
    quantity: Number.isInteger(Number(plainAmount(quantity))) ? quantity : "",
    steps: (input.stepDetails ?? plainSteps(input)).map(newStep),
    entry: { url: input.taskUrl ?? "", stepKey: "" },
    rulesAccepted: input.rulesAccepted !== false,
  };
}

function plainSteps({ steps = [], proofRequirements = [] }: Input): Partial<StepDetail>[] {
  return steps.map((instruction, position) => ({
    type: position === 0 ? "url" : "image",
    instruction,
    proof: proofRequirements[position] ?? "",
  }));
}
