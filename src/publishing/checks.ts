import { taskLimits } from "../../contract/choices";
import { centsOfYuanText } from "../../rules/money";
import { basicsFault, NO_SCREENSHOT_STEP, publishingFault } from "../../rules/publishing-checks";
import { type ApiError, isRefusal } from "../client/api-error";
import { bodyOf, isWritten, type PublishForm } from "./form";

export interface Fault {
  message: string;
  /** A member of the request, or the agreement */
  field: string;
  stepNumber?: number;
}

/** What keeps a publisher on the first stage. */
export function stageOneFault(form: PublishForm): Fault | null {
  if (form.unitReward.trim() === "") return { message: "请填写悬赏单价", field: "unitReward" };
  if (form.quantity.trim() === "")
    return { message: `请填写悬赏名额，最低${taskLimits.slots.least}个`, field: "totalSlots" };
  return basicsFault(bodyOf(form));
}

/** Why nothing is sent. */
export function submissionFault(form: PublishForm): Fault | null {
  const fault = unsavedFault(form) ?? pictureFault(form) ?? publishingFault(bodyOf(form));
  if (fault || form.rulesAccepted) return fault;
  return { message: "请先阅读并同意任务发布与退款规则", field: "rulesAccepted" };
}

/** A listed step whose sheet was left with changes: it shows them, but the task goes without. */
export function unsavedFault({ steps, leftStep }: PublishForm): Fault | null {
  const stepNumber = steps.findIndex((step) => step.key === leftStep?.key && isWritten(leftStep, step)) + 1;
  if (stepNumber === 0) return null;
  const message = `第${stepNumber}步的修改尚未保存，请打开该步骤保存或取消`;
  return { message, field: "stepDetails", stepNumber };
}

function pictureFault({ steps }: PublishForm): Fault | null {
  const field = "stepDetails";
  if (!steps.some(({ type }) => type === "screenshot")) return { message: NO_SCREENSHOT_STEP, field };
  const bare = steps.find(({ type, asset }) => (type === "image" || type === "screenshot") && !asset);
  if (!bare) return null;
  const message = bare.type === "image" ? "请先为图文说明步骤上传说明图" : "请先为收集截图步骤上传验证图";
  return { message, field, stepNumber: steps.indexOf(bare) + 1 };
}

/** A task can be looked at before it has the step that collects a screenshot. */
export function previewFault(form: PublishForm): Fault | null {
  const fault = publishingFault(bodyOf(form));
  return fault?.message === NO_SCREENSHOT_STEP ? null : fault;
}

/** What a refusal of the server says beside its sentence. */
export function detailsOf(error: unknown): { field?: string; stepNumber?: number } {
  return (isRefusal(error) && Object(error.payload).error?.details) || {};
}

/** Each server has a code and words of its own for it. */
export const isShortOfMoney = ({ code, message }: ApiError) =>
  /insufficient|余额不足|悬赏钱包.*不足/i.test(`${code} ${message}`);

/** What the bounty wallet has to hold: as told, or what it holds and what is missing */
export function requiredCents(error: ApiError, balanceCents: number): number {
  const isSum = (name: string) => /^required_?(balance_?)?cents$/i.test(name);
  const [, told] = Object.entries(detailsOf(error)).find(([name]) => isSum(name)) ?? [];
  const [, missing = ""] = /还差[\s¥]*([\d,]+(\.\d+)?)/.exec(error.message) ?? [];
  return Number(told) || balanceCents + (centsOfYuanText(missing.replace(/,/g, "")) ?? 0);
}
