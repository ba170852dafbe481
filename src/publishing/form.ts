import type { Id, TaskCategory } from "../../contract/common";
import type { TaskBody } from "../../contract/publishing";
import type { Device, OwnTask, StepDetail } from "../../contract/tasks";
import { plainYuan } from "../../rules/money";
import { repeatChoices } from "../../rules/publishing-checks";
import { roundedCents, unitRewardCents } from "../../rules/task-charges";
import { plainTexts } from "../../rules/task-texts";
import { withoutInvisible } from "../../rules/visible-text";
import { requestKey } from "../client/keyed-writes";
import { randomHex } from "../common/random-hex";
import { plainAmount } from "../common/typed-amounts";

export interface Step extends StepDetail {
  key: string;
}

/** All that a publisher has typed and chosen for one task, and how far its sending has come. Plain data: it is stored. */
export interface PublishForm {
  /** There is one form for each type, each corrected task and each copied one: "create:其他", "clone:<id>" */
  name: string;
  mode: "create" | "edit" | "clone";
  sourceTaskId?: Id<"task">;
  stage: 1 | 2;
  isOpen: boolean;
  /** One that nobody has changed is not worth keeping when it is left. */
  isChanged: boolean;

  category: TaskCategory;
  bountyName: string;
  nameSource: "existing" | "approved" | "new";
  nameId: string;
  title: string;
  description: string;
  submitLimitMinutes: number;
  reviewLimitMinutes: number;
  /** What a corrected task had; these stay on offer. */
  storedLimits?: Record<TimeLimit, number>;
  device: Device;
  /** Empty for all; a blank where a host limits them and has named none, which the checks refuse */
  regions: string;
  repeat: Repeat;
  repeatMax: number;
  /** As typed */
  unitReward: string;
  quantity: string;
  steps: Step[];
  /** What the step sheet holds. It enters `steps` only when it is saved. */
  editedStep: Step | null;
  /** What it held when it was left unsaved, for when the same step, or a new one of its type, is opened again */
  leftStep: Step | null;
  /** The reviewer judges by this address, so it follows the step that it came from. */
  entry: { url: string; stepKey: string };
  rulesAccepted: boolean;

  /** The draft or rejected task that the form is written into */
  taskId: string;
  /** The version of it that the form holds, or has grown from */
  taskVersion: number;
  /** What was written here before another device saved a newer one */
  older: Words | null;
  /** The key under which its draft is made: a second tab that has opened the same form makes no second task. */
  draftKey: string;
  /** A request for that draft which has had no answer: it is repeated to the letter. */
  unanswered: { idempotencyKey: string; body: TaskBody } | null;
  /** What was last written into that draft without an answer: its next version may hold just this. */
  unheardEdit: TaskBody | null;
  /** With what it went out: as long as it has had no answer, the same is repeated so. */
  editSentAs: SentAs | null;
  /** A submission has gone out and may have been carried out. */
  isInDoubt: boolean;
  /** What that submission held. The form may have been changed since. */
  sentBody: string;
  submissionSentAs: (SentAs & { expectedChargeCents?: number }) | null;
}

interface SentAs {
  idempotencyKey: string;
  expectedVersion: number;
}

/** What is offered again after a newer version; never the price */
export type Words = Pick<PublishForm, "title" | "description" | "steps" | "entry">;
export const wordsOf = ({ title, description, steps, entry }: Words): Words => ({
  title,
  description,
  steps,
  entry,
});

export type TimeLimit = "submitLimitMinutes" | "reviewLimitMinutes";
export const limitChoices = [60, 180, 720, 1440, 4320];

/** The first count is the one that a choice starts with. */
export const repeats = {
  hideSame: { text: "屏蔽同类", mode: "once", counts: [1] },
  once: { text: "每人一次", mode: "once", counts: [1] },
  daily: { text: "每日一次", mode: "daily", counts: repeatChoices.daily },
  multi: { text: "每人多次", mode: "multi", counts: [...repeatChoices.unlimited.filter(Boolean), 0] },
};
export type Repeat = keyof typeof repeats;

export function repeating(repeat: Repeat, wanted?: number) {
  const { counts } = repeats[repeat];
  return { repeat, repeatMax: counts.find((count) => count === wanted) ?? counts[0] ?? 1 };
}

export function repeatOf(mode: string, hidesSame: boolean): Repeat {
  if (mode === "daily") return "daily";
  if (mode === "multi" || mode === "unlimited") return "multi";
  return hidesSame ? "hideSame" : "once";
}

export const newDraftKey = (mode: PublishForm["mode"]) =>
  requestKey(`publisher-task-${mode === "clone" ? mode : "create"}`);

export function newForm(category: TaskCategory): PublishForm {
  return {
    name: `create:${category}`,
    mode: "create",
    stage: 1,
    isOpen: false,
    isChanged: false,
    category,
    bountyName: "",
    nameSource: "new",
    nameId: "",
    title: "",
    description: "",
    submitLimitMinutes: 60,
    reviewLimitMinutes: 60,
    device: "all",
    regions: "",
    ...repeating("hideSame"),
    unitReward: "",
    quantity: "",
    steps: [],
    editedStep: null,
    leftStep: null,
    entry: { url: "", stepKey: "" },
    rulesAccepted: true,
    taskId: "",
    taskVersion: 0,
    older: null,
    draftKey: newDraftKey("create"),
    unanswered: null,
    unheardEdit: null,
    editSentAs: null,
    isInDoubt: false,
    sentBody: "",
    submissionSentAs: null,
  };
}

export function formOfTask(task: OwnTask, mode: "edit" | "clone"): PublishForm {
  const { bountyName, title, description, device, submitLimitMinutes, reviewLimitMinutes, taskUrl } = task;
  const steps = typedSteps(task).map(newStep);
  const limits = { submitLimitMinutes, reviewLimitMinutes };
  const offered = (minutes: number) => (limitChoices.includes(minutes) ? minutes : 60);
  const copyTitle = `${title} · 副本`;
  return {
    ...newForm(task.category),
    name: `${mode}:${task.id}`,
    mode,
    bountyName,
    nameSource: "existing",
    description,
    device,
    regions: task.regionMode === "specified" ? task.regions : "",
    ...repeating(repeatOf(task.repeatMode, task.hideSameBountyAfterCompletion), task.repeatMax),
    unitReward: plainYuan(unitRewardCents(task)),
    quantity: String(task.totalSlots),
    steps,
    entry: {
      url: taskUrl,
      stepKey: steps.find(({ type, asset }) => type === "url" && asset === taskUrl)?.key ?? "",
    },
    ...(mode === "edit"
      ? { title, ...limits, storedLimits: limits, taskId: task.id, taskVersion: task.version }
      : {
          title: [...copyTitle].length <= 10 ? copyTitle : title,
          submitLimitMinutes: offered(submitLimitMinutes),
          reviewLimitMinutes: offered(reviewLimitMinutes),
          sourceTaskId: task.id,
          draftKey: newDraftKey(mode),
        }),
  };
}

/** Steps that are only texts get their types by position. */
function typedSteps({ stepDetails, steps, proofRequirements }: OwnTask): StepDetail[] {
  if (stepDetails.length > 0) return stepDetails;
  return steps.map((instruction, position) => ({
    type: position === 0 ? "url" : position === 2 ? "screenshot" : "image",
    instruction,
    proof: proofRequirements[position] ?? "",
    asset: "",
  }));
}

export function newStep({
  type = "text",
  instruction = "",
  proof = "",
  asset = "",
}: Partial<StepDetail>): Step {
  return { key: randomHex(6), type, instruction, proof, asset };
}

/** Whether the sheet of a step holds something else than the step as it is listed */
export const isWritten = (step: Step, listed: Step = newStep({})) =>
  (["instruction", "proof", "asset"] as const).some((part) => step[part] !== listed[part]);

export function putStep(form: PublishForm, step: Step) {
  const position = form.steps.findIndex(({ key }) => key === step.key);
  form.steps[position < 0 ? form.steps.length : position] = step;
  // Another tab may have left the same step unsaved, with older words.
  if (form.leftStep?.key === step.key) form.leftStep = null;
  const givesEntry = step.type === "url" && (form.entry.url === "" || form.entry.stepKey === step.key);
  if (givesEntry) form.entry = { url: step.asset, stepKey: step.key };
}

export function removeStep(form: PublishForm, key: string) {
  form.steps = form.steps.filter((step) => step.key !== key);
  if (form.leftStep?.key === key) form.leftStep = null;
  if (form.entry.stepKey === key) form.entry = { url: "", stepKey: "" };
}

export function moveStep({ steps }: PublishForm, key: string, by: -1 | 1) {
  const from = steps.findIndex((step) => step.key === key);
  if (from >= 0 && steps[from + by]) steps.splice(from + by, 0, ...steps.splice(from, 1));
}

/** What is no number counts as 0, which the checks refuse. */
export const priceCents = (form: PublishForm) => roundedCents(plainAmount(form.unitReward)) ?? 0;
export const slotCount = (form: PublishForm) =>
  Number(/^(\d{1,9})(\.\d*)?$/.exec(plainAmount(form.quantity))?.[1] ?? 0);

/** As the server stores it: a text that came back otherwise would pass for another device's. */
const stored = (text: string) => withoutInvisible(text).trim();

/** The form as the server takes it, but that pictures on this device still stand there by name. */
export function bodyOf(form: PublishForm): TaskBody {
  const { category, submitLimitMinutes, reviewLimitMinutes, repeat, repeatMax, device, regions } = form;
  const stepDetails = form.steps.map(({ type, instruction, proof, asset }) => ({
    type,
    instruction: stored(instruction),
    proof: stored(proof),
    asset: stored(asset),
  }));
  return {
    category,
    bountyName: stored(form.bountyName),
    title: stored(form.title),
    description: stored(form.description),
    taskUrl: stored(form.entry.url),
    stepDetails,
    ...plainTexts(stepDetails),
    unitReward: plainYuan(priceCents(form)),
    totalSlots: slotCount(form),
    submitLimitMinutes,
    reviewLimitMinutes,
    repeatMode: repeat === "multi" ? "unlimited" : repeat === "daily" ? "daily" : "once",
    repeatMax,
    hideSameBountyAfterCompletion: repeat === "hideSame",
    device,
    regionMode: regions ? "specified" : "all",
    regions: stored(regions),
  };
}
