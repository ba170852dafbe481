import type { AdminUser, Disposition } from "../../../contract/admin/users";
import { dispositions } from "../../../contract/choices";
import type { Id } from "../../../contract/common";
import { api } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { html, type MarkupValue } from "../../common/markup";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import { openDetailDrawer } from "../frame/drawer";
import { readShownPage } from "../frame/page";
import { card, coded, listOr, row, rowButton } from "../frame/parts";
import { about, answerTo, forgetAnswers, isMeant } from "../frame/questions";
import { timeText, whoText, wordOf } from "../frame/texts";

/** What administrators do to a user, and what has been done to him. */
export function startDispositions() {
  onConsole("click", "[data-admin-violation-history]", ({ dataset }) =>
    openDetailDrawer({
      title: "违规历史",
      ask: () =>
        api("GET /admin/violations", { query: { userId: dataset.adminViolationHistory, limit: 200 } }),
      draw: ({ items }) => card({ title: "用户处置历史" }, history(items)),
    }),
  );
}

export const dispositionActions: Action[] = [{ control: "[data-admin-violation-user]", run: dispose }];

export function dispositionButtons(user: AdminUser, historyText: string, disposeText: string) {
  // Several users may have one name.
  const named = about(`用户：${whoText(user)}${user.phone && ` · ${user.phone}`}`);
  return html`${rowButton(historyText, "data-admin-violation-history", user.id)}<span ${named}>${rowButton(disposeText, "data-admin-violation-user", user.id)}</span>`;
}

function history(items: Disposition[]): MarkupValue {
  return listOr(
    items,
    ({ action, user, reason, createdAt }) =>
      row(html`${coded(action)} · ${user.publicId}`, `${reason} · ${timeText(createdAt)}`),
    "该用户暂无处置历史",
  );
}

const TASKS_PAUSE = "账号停用后，其任务随即暂停展示，已有报名照常结算；恢复后由其本人重新开启。\n";

async function dispose(button: HTMLElement) {
  if (!isMeant(button)) return;
  const typed = answerTo(
    button,
    `处置类型：${dispositions.join(" / ")}\n${dispositions.map(wordOf).join(" / ")}`,
    "warn",
  );
  if (!typed) return;
  const action = dispositions.find((name) => [name, wordOf(name)].includes(typed.toLowerCase()));
  if (!action) return notify(`没有处置类型“${typed}”`);
  const effect = action === "ban" || action === "suspend" ? TASKS_PAUSE : "";
  const reason = answerTo(button, `${effect}请输入处置原因（${wordOf(action)}）`);
  if (!reason) return;
  const score =
    action === "score_adjust"
      ? { scoreDelta: Number.parseFloat(answerTo(button, "信誉分调整值，可为负数", "-5")) }
      : undefined;
  if (score && !Number.isFinite(score.scoreDelta)) return;
  const wish = { userId: (button.dataset.adminViolationUser ?? "") as Id<"user">, action, reason, ...score };
  await keyedWrite({ prefix: "violation", scope: [wish.userId, wish], name: "用户处置" }, (idempotencyKey) =>
    api("POST /admin/violations", { body: { ...wish, idempotencyKey } }),
  );
  forgetAnswers(button);
  notify("用户处置已写入真实后端");
  // The user's listings and withdrawals on the same page now carry a warning.
  void readShownPage();
}
