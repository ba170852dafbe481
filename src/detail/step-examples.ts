import type { ServerTask } from "../../contract/tasks";
import { taskDisplayNo } from "../../rules/task-number";
import { tellHost } from "../host/host-hooks";
import { openPicture } from "../shell/picture-viewer";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { applicationOf } from "../tasks/applications";
import { plainSteps } from "../tasks/plain-steps";
import { taskAt, taskIndexOf } from "../tasks/tasks";

/** The example picture of a plain step. Only a host page has any. */
interface StepExample {
  isQr: boolean;
  /** Empty for a QR code that came before the sign-up: the host is asked for it again after it. */
  address: string;
  updatedAt: string;
}

/** By task and step number */
const examples = new Map<string, StepExample>();
/** Steps that show a QR code, whatever their text says */
let qrSteps = new Set<string>();

const keyOf = (taskId: string, step: number) => `${taskId}:${step}`;

export const hasExamples = () => examples.size > 0;
export const exampleAddress = (taskId: string, step: number) =>
  examples.get(keyOf(taskId, step))?.address ?? "";

function isMarkedQr(key: string): boolean {
  return qrSteps.has(key) || examples.get(key)?.isQr === true;
}

/** The numbers of a task's plain steps that show a QR code. */
export function qrStepsOf(task: ServerTask): number[] {
  return plainSteps(task).flatMap((words, position) => {
    const step = position + 1;
    return isMarkedQr(keyOf(task.id, step)) || /二维码|扫码/.test(words.join()) ? [step] : [];
  });
}

export function openExample(taskId: string, step: number, isQr: boolean) {
  const address = exampleAddress(taskId, step);
  if (!address) return showToast(isQr ? "二维码正在获取，请稍后重试" : "示例图尚未配置");
  openPicture(address, `第${step}步图片`);
  tellHost(
    "korvel:task-example-opened",
    {
      taskIndex: taskIndexOf(taskId),
      taskNo: taskDisplayNo(taskId),
      stepNo: step,
      openedAt: new Date().toISOString(),
      sourceType: "publisher-original",
    },
    window.korvelOnTaskExampleOpened,
  );
}

/** After a sign-up: only now may the host hand out the QR codes of plain steps. */
export function requestQrCodes(task: ServerTask) {
  const stepNos = task.stepDetails.length > 0 ? [] : qrStepsOf(task);
  if (stepNos.length === 0) return;
  tellHost(
    "korvel:protected-task-content-requested",
    {
      taskIndex: taskIndexOf(task.id),
      taskNo: taskDisplayNo(task.id),
      stepNos,
      requestedAt: new Date().toISOString(),
      authorization: "registered",
    },
    window.korvelRequestProtectedTaskContent,
  );
}

/** For a host page: these examples instead of all others. Tells how many there are. */
export function setTaskExampleImages(items: unknown): number {
  examples.clear();
  upsertTaskExampleImages(listOf(items));
  return examples.size;
}

/** For a host page: adds or replaces examples. Tells how many were kept. */
export function upsertTaskExampleImages(items: unknown): number {
  const list: unknown[] = Array.isArray(items) ? items : [items];
  const kept = list.filter(keepExample).length;
  redraw();
  return kept;
}

/** For a host page: the steps that show a QR code. Tells how many there are. */
export function setTaskQrSteps(items: unknown): number {
  const steps = listOf(items).map(stepOf);
  qrSteps = new Set(steps.flatMap((step) => (step ? [step.key] : [])));
  redraw();
  return qrSteps.size;
}

/** For a host page: what is known of a step's example; null when nothing is. */
export function getTaskExampleImageConfig(taskIndex: unknown, stepNo: unknown) {
  const step = stepOf({ taskIndex, stepNo });
  if (!step) return null;
  const example = examples.get(step.key);
  const isQr = isMarkedQr(step.key);
  if (!example && !isQr) return null;
  return {
    taskIndex: Number(taskIndex),
    stepNo: Number(stepNo),
    contentType: isQr ? "qr" : "image",
    requiresRegistration: isQr,
    authorized: !isQr || applicationOf(step.taskId) !== undefined,
    hasOriginalImage: Boolean(example?.address),
    updatedAt: example?.updatedAt ?? "",
  };
}

function keepExample(item: unknown): boolean {
  const step = stepOf(item);
  if (!step) return false;
  const told = item as Record<string, unknown>;
  const type = String(told.contentType || told.type || "")
    .trim()
    .toLowerCase();
  const isQr =
    told.requiresRegistration === true ||
    told.isQrCode === true ||
    ["qr", "qrcode", "qr-code"].includes(type);
  const mayKeep = !isQr || applicationOf(step.taskId) !== undefined;
  const address = mayKeep ? String(told.originalUrl || told.imageUrl || told.localOriginalUrl || "") : "";
  if (!address && !isQr) return false;
  examples.set(step.key, { isQr, address, updatedAt: String(told.updatedAt ?? "") });
  if (isQr) qrSteps.add(step.key);
  return true;
}

/** A host names a step by its task's index and its number. */
function stepOf(item: unknown): { taskId: string; key: string } | null {
  const { taskIndex, stepNo } = Object(item) as { taskIndex?: unknown; stepNo?: unknown };
  const task = taskAt(taskIndex);
  return task && /^\d+$/.test(String(stepNo))
    ? { taskId: task.id, key: keyOf(task.id, Number(stepNo)) }
    : null;
}

function listOf(items: unknown): unknown[] {
  if (Array.isArray(items)) return items;
  return typeof items === "object" && items !== null ? Object.values(items) : [];
}
