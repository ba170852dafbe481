/*
 * Shows the beginner's guide and, from it, a window with the rules. The stored flag is read once
 * at load; afterwards the variable alone decides whether the guide still opens.
 */
import { byId } from "../common/dom";
import { readStored, store } from "../common/storage";
import { closeLayer, closesBy, openLayer } from "../shell/layers";

/** Explains the way to a reward when a task is first opened: once a run, until the worker has had enough. */
const DISMISSED_KEY = "korvel-newbie-guide-dismissed";
let seen = readStored(DISMISSED_KEY) === "1";

const rules = `1. 报名前看完全部要求，确认设备、账号和时间符合。
2. 从任务详情页的入口开始，逐步完成并保留真实凭证。
3. 提交后等待悬赏主审核，通过后佣金自动进入收益钱包。
4. 遇到要求私下付款、索要验证码或共享屏幕，请停止操作并举报。`;

export function startNewbieGuide() {
  byId("newbieRules").addEventListener("click", () => showRuleModal("新手须知", rules));
  byId("newbieStart").addEventListener("click", () => {
    // The tick counts only when the guide is left by this button. The variable needs no change,
    // being true since the guide opened.
    if (byId<HTMLInputElement>("newbieNoRemind").checked) store(DISMISSED_KEY, "1");
    closeLayer(byId("newbieGuide"));
  });
  closesBy(byId("ruleModal"), "#ruleModalClose");
}

export function maybeShowNewbieGuide() {
  if (seen) return;
  // Set before opening, so a second call in the same run does nothing.
  seen = true;
  byId<HTMLInputElement>("newbieNoRemind").checked = false;
  openLayer(byId("newbieGuide"));
}

function showRuleModal(title: string, text: string) {
  byId("ruleModalTitle").textContent = title;
  byId("ruleModalText").textContent = text;
  openLayer(byId("ruleModal"));
}
