import { TOO_MANY_STEPS, taskCategories, taskLimits } from "../contract/choices";
import type { TaskBody } from "../contract/publishing";
import type { StepDetail } from "../contract/tasks";
import { centsOfYuanText, yuanText } from "./money";

/** What the checks look at. A form may not have a category yet. */
type CheckedTask = { category: string } & Pick<
  TaskBody,
  | "bountyName"
  | "title"
  | "description"
  | "taskUrl"
  | "unitReward"
  | "totalSlots"
  | "submitLimitMinutes"
  | "reviewLimitMinutes"
  | "repeatMode"
  | "repeatMax"
  | "regionMode"
  | "regions"
  | "stepDetails"
> &
  Partial<Pick<TaskBody, "steps" | "proofRequirements">>;

/** The server sends `field` and `stepNumber` as the details of its refusal. */
export interface TaskFault {
  message: string;
  field: keyof CheckedTask;
  /** From 1, where one step is at fault */
  stepNumber?: number;
}

/** daily: on how many days; unlimited: how many times, 0 for no limit */
export const repeatChoices = { daily: [2, 3, 5, 7, 15, 30], unlimited: [0, 2, 3, 5] };

/** The first reason why the platform would not take the task for review. */
export function publishingFault(task: CheckedTask): TaskFault | null {
  return basicsFault(task) ?? stepsFault(task) ?? excessFault(task);
}

/** Everything but the steps: what the first stage of the form asks for. */
export function basicsFault(task: CheckedTask): TaskFault | null {
  const { titleCharacters, unitRewardCents, slots, submitMinutes, reviewMinutes } = taskLimits;
  const repeats = (mode: keyof typeof repeatChoices) =>
    task.repeatMode !== mode || repeatChoices[mode].includes(task.repeatMax);
  return (
    firstFault([
      [taskCategories.some((name) => name === task.category), "category", "请选择悬赏类型"],
      [task.bountyName !== "", "bountyName", "请填写悬赏名称，例如：榕帆集"],
      [task.title !== "", "title", "请填写悬赏标题"],
      [[...task.title].length <= titleCharacters, "title", `悬赏标题不能超过${titleCharacters}个字`],
      [task.description !== "", "description", "请填写任务描述"],
      [fitsCard(task.description), "description", TOO_MANY_LINES],
      [
        reaches(centsOfYuanText(task.unitReward), unitRewardCents),
        "unitReward",
        `单份赏金不能低于${yuanText(unitRewardCents.least)}元`,
      ],
      [reaches(task.totalSlots, slots), "totalSlots", `悬赏名额不能少于${slots.least}个`],
      [
        reaches(task.submitLimitMinutes, submitMinutes),
        "submitLimitMinutes",
        `提交时限不能少于${submitMinutes.least}分钟`,
      ],
      [
        reaches(task.reviewLimitMinutes, reviewMinutes),
        "reviewLimitMinutes",
        `审核时限不能少于${reviewMinutes.least}分钟`,
      ],
      [repeats("daily"), "repeatMax", "请选择每日一次的持续天数"],
      [repeats("unlimited"), "repeatMax", "请选择每人多次的重复次数"],
      [task.regionMode === "all" || task.regions !== "", "regions", "选择指定地区后必须填写允许地区"],
    ]) ?? excessFault({ ...task, taskUrl: "", stepDetails: [], steps: [], proofRequirements: [] })
  );
}

const MOST_LINES = 15;
export const TOO_MANY_LINES = `内容最多${MOST_LINES}行，请减少换行`;

/** Blank lines could push the steps, or the platform's own words, out of sight. */
export const fitsCard = (text: string) => text.split("\n").length <= MOST_LINES;

export const NO_SCREENSHOT_STEP = "任务步骤中至少要添加一步“收集截图”，才能提交发布";

function stepsFault({ stepDetails, taskUrl }: CheckedTask): TaskFault | null {
  const hasScreenshot = stepDetails.some(({ type }) => type === "screenshot");
  return firstFault([
    [stepDetails.length > 0, "stepDetails", "请至少添加一个操作步骤"],
    ...stepDetails.flatMap((step, index) => stepChecks(step, index + 1)),
    [hasScreenshot, "stepDetails", NO_SCREENSHOT_STEP],
    [taskUrl === "" || isWebAddress(taskUrl), "taskUrl", "请填写完整的任务网址"],
  ]);
}

const pictureNames: Partial<Record<StepDetail["type"], string>> = {
  qr: "二维码",
  screenshot: "验证图",
  image: "说明图",
};

/** Its `asset` is a picture. */
export const hasPicture = ({ type }: Pick<StepDetail, "type">) => type in pictureNames;

/** An invitation is pasted with its words, and the code in its link no longer counts. */
export const WORDS_BEHIND_ADDRESS = "网址后还有其他文字，请只保留网址";

function stepChecks({ type, instruction, proof, asset }: StepDetail, n: number): Check[] {
  return [
    [instruction !== "", "stepDetails", `请填写第${n}步的步骤说明`, n],
    [fitsCard(instruction), "stepDetails", TOO_MANY_LINES, n],
    [type !== "url" || isWebAddress(asset), "stepDetails", `请填写第${n}步的完整网址`, n],
    [type !== "url" || !/\s/.test(asset), "stepDetails", WORDS_BEHIND_ADDRESS, n],
    [!hasPicture({ type }) || asset !== "", "stepDetails", `请上传第${n}步的${pictureNames[type]}`, n],
    [type !== "copy" || proof !== "", "stepDetails", `请填写第${n}步需要复制的数据`, n],
  ];
}

const TOO_LONG = "内容过长，请精简后重试";
const LONGEST_ADDRESS = 2000;
const DAY_MINUTES = 24 * 60;
export const TOO_DEAR = `单份赏金不能超过${taskLimits.unitRewardCents.most / 100}元`;
export const TOO_MANY_SLOTS = `悬赏名额不能超过${taskLimits.slots.most}个`;

/** A hundred tasks are one reply. Room for thirty steps of several lines each. */
const MOST_CHARACTERS = 10_000;
const TOO_MUCH_TEXT = `任务的全部文字不能超过${MOST_CHARACTERS}字，请精简步骤说明`;

function characters(task: CheckedTask): number {
  const { title, bountyName, description, taskUrl, regions, stepDetails } = task;
  const { steps = [], proofRequirements = [] } = task;
  const ofSteps = stepDetails.flatMap(({ type, instruction, proof, asset }) => [
    instruction,
    proof,
    type === "url" ? asset : "",
  ]);
  // Beside steps with a type, the plain ones only repeat them.
  const texts = stepDetails.length > 0 ? ofSteps : [...steps, ...proofRequirements];
  return [title, bountyName, description, taskUrl, regions, ...texts].reduce(
    (sum, { length }) => sum + length,
    0,
  );
}

/** The greatest values, which hold for drafts too. */
export function excessFault(task: CheckedTask): TaskFault | null {
  const { unitRewardCents, slots, submitMinutes, reviewMinutes, steps } = taskLimits;
  const fits = ({ type, instruction, proof, asset }: StepDetail) =>
    instruction.length <= 200 && proof.length <= 500 && (type !== "url" || asset.length <= LONGEST_ADDRESS);
  return firstFault([
    [(centsOfYuanText(task.unitReward) ?? 0) <= unitRewardCents.most, "unitReward", TOO_DEAR],
    [task.totalSlots <= slots.most, "totalSlots", TOO_MANY_SLOTS],
    [
      task.submitLimitMinutes <= submitMinutes.most,
      "submitLimitMinutes",
      `提交时限不能超过${submitMinutes.most / DAY_MINUTES}天`,
    ],
    [
      task.reviewLimitMinutes <= reviewMinutes.most,
      "reviewLimitMinutes",
      `审核时限不能超过${reviewMinutes.most / DAY_MINUTES}天`,
    ],
    [task.stepDetails.length <= steps, "stepDetails", TOO_MANY_STEPS],
    [task.title.length <= 60, "title", TOO_LONG],
    [task.bountyName.length <= 30, "bountyName", TOO_LONG],
    [task.description.length <= 500, "description", TOO_LONG],
    [task.regions.length <= 2000, "regions", TOO_LONG],
    ...task.stepDetails.map((step, index): Check => [fits(step), "stepDetails", TOO_LONG, index + 1]),
    [task.taskUrl.length <= LONGEST_ADDRESS, "taskUrl", TOO_LONG],
    [characters(task) <= MOST_CHARACTERS, "stepDetails", TOO_MUCH_TEXT],
  ]);
}

type Check = [holds: boolean, field: TaskFault["field"], message: string, stepNumber?: number];

function firstFault(checks: Check[]): TaskFault | null {
  const failed = checks.find(([holds]) => !holds);
  if (!failed) return null;
  const [, field, message, stepNumber] = failed;
  return { message, field, ...(stepNumber && { stepNumber }) };
}

function reaches(value: number | null, { least }: { least: number }) {
  return value !== null && Number.isInteger(value) && value >= least;
}

/**
 * Without a user part, by which "https://known.example@other.example" looks like an address of the first. Its host is
 * looked at too, because a browser also takes what was written right behind it: "https://example.com，请用浏览器打开".
 */
export function isWebAddress(text: string): boolean {
  if (!/^https?:\/\/[^\s/?#\\@]+([/?#\\]|$)/i.test(text)) return false;
  try {
    return /^([\w-]+\.)+[\w-]+\.?$/.test(new URL(text).hostname);
  } catch {
    return false;
  }
}
