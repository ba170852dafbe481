import { copyOf } from "../common/copy-of";
import { byId } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";

/** What customer service wants a worker to read before signing up, by the task's title. */
interface SignUpPrompt {
  enabled?: boolean;
  taskAuditStatus: string;
  addedByRole: string;
  title?: string;
  items: string[];
}

const CUSTOMER_SERVICE = "customer-service";

const prompts = new Map<string, SignUpPrompt>([
  [
    "浏览商品领任务",
    {
      enabled: true,
      taskAuditStatus: "approved",
      addedByRole: CUSTOMER_SERVICE,
      title: "特殊任务提示",
      items: [
        "请先核对任务指定的商品和店铺，商品不一致时不要继续操作。",
        "本任务仅需完成浏览、收藏或页面指定操作，不需要私下付款。",
        "确认自己符合任务要求后再报名，报名后请在规定时间内完成并提交。",
      ],
    },
  ],
]);

export function signUpPromptOf({ title }: { title: string }): SignUpPrompt | null {
  const prompt = prompts.get(title);
  const isInForce =
    prompt !== undefined &&
    prompt.enabled !== false &&
    prompt.taskAuditStatus === "approved" &&
    prompt.addedByRole === CUSTOMER_SERVICE &&
    Array.isArray(prompt.items) &&
    prompt.items.some(Boolean);
  return isInForce ? prompt : null;
}

/** For a host page: a copy of all prompts, by title. */
export function getTaskAuditSpecialPrompts() {
  return copyOf(Object.fromEntries(prompts));
}

/** For a host page of customer service: an empty value takes a title's prompt away. */
export function setTaskAuditSpecialPrompts(entries: unknown, operatorRole: string): boolean {
  const isRecord = typeof entries === "object" && entries !== null && !Array.isArray(entries);
  if (operatorRole !== CUSTOMER_SERVICE || !isRecord) return false;
  for (const [title, prompt] of Object.entries(copyOf(entries) as Record<string, SignUpPrompt | null>)) {
    if (prompt) prompts.set(title, { ...prompt, addedByRole: CUSTOMER_SERVICE });
    else prompts.delete(title);
  }
  return true;
}

let askedTaskId = "";
let agreedTaskId = "";

/** What has to be read before the next press signs up */
export const unreadPromptOf = (task: { id: string; title: string }) =>
  task.id === agreedTaskId ? null : signUpPromptOf(task);

export function agreeToPrompt() {
  agreedTaskId = askedTaskId;
  closeSignUpPrompt();
}

/** The next sign-up asks again. */
export function forgetAgreement() {
  agreedTaskId = "";
}

export function startSignUpPrompt() {
  closesBy(byId("signupPrompt"), "#signupPromptCancel", closeSignUpPrompt);
}

export function openSignUpPrompt(task: { id: string; title: string }, { title, items }: SignUpPrompt) {
  askedTaskId = task.id;
  byId("signupPromptTitle").textContent = title || "特殊任务提示";
  byId("signupPromptTask").textContent = task.title;
  draw(byId("signupPromptBody"), html`${items.filter(Boolean).map((item) => html`<li>${item}</li>`)}`);
  openLayer(byId("signupPrompt"));
}

export function closeSignUpPrompt() {
  askedTaskId = "";
  closeLayer(byId("signupPrompt"));
}
