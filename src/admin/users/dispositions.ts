/*
 * Lets an administrator dispose of a user, for instance by suspending, banning or restoring the
 * account, and shows what was done before. The buttons built here carry the user's id, and the two
 * handlers find them by the same data attributes. A disposal is a chain of questions for the type,
 * the reason and, for one type, a score change; it ends without a write when one of them goes
 * unanswered. After a successful write the page shown is read again.
 */
import type { AdminUser, Disposition } from "../../../contract/admin/users";
import { dispositions } from "../../../contract/choices";
import type { Id } from "../../../contract/common";
import { api } from "../../client/api";
import { isUnanswered } from "../../client/api-error";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { html, type MarkupValue } from "../../common/markup";
import { plainAmount } from "../../common/typed-amounts";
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
      // Asks for no more than 200 entries, so a longer history is not shown in full.
      ask: () =>
        api("GET /admin/violations", { query: { userId: dataset.adminViolationHistory, limit: 200 } }),
      draw: ({ items }) => card({ title: "用户处置历史" }, history(items)),
    }),
  );
}

export const dispositionActions: Action[] = [{ control: "[data-admin-violation-user]", run: dispose }];

/**
 * The description of the user sits on a span around the disposal button alone; opening the history
 * asks no question that would need it.
 */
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

/**
 * This text and the next end in a line break because the request for the reason is appended to
 * them directly.
 */
const SHUT_OUT =
  "账号停用后，其任务随即暂停展示，已有报名照常结算；恢复后由其本人重新开启。停用期间，任务、店铺和会话中不显示其昵称和头像，已结束的任务不公开。\n月末仍停用的，不进入当月榜单，奖金由后一名获得，恢复后不补。\n";
const BAN_IS_FINAL =
  "封禁用于已查实的违规：其被驳回的报名到期关闭，未答辩的申诉一般判对方胜诉并付款，恢复后不补。仍在核查的，请改用停用。\n";
/** Of all that shuts a user out */
const effects: Partial<Record<string, string>> = { suspend: SHUT_OUT, ban: SHUT_OUT + BAN_IS_FINAL };

async function dispose(button: HTMLElement) {
  if (!isMeant(button)) return;
  const typed = answerTo(
    button,
    `处置类型：${dispositions.join(" / ")}\n${dispositions.map(wordOf).join(" / ")}`,
    "warn",
  );
  if (!typed) return;
  // Accepts the internal name or the displayed word. The typed text is lowercased first, so
  // “RESTORE” finds restore.
  const action = dispositions.find((name) => [name, wordOf(name)].includes(typed.toLowerCase()));
  if (!action) return notify(`没有处置类型“${typed}”`);
  const userId = (button.dataset.adminViolationUser ?? "") as Id<"user">;
  // What a restoration lifts depends on the user's record, so it is looked up before the reason is
  // asked. An action without a text of its own gets no preface.
  const effect = action === "restore" ? await liftedText(userId) : (effects[action] ?? "");
  const reason = answerTo(button, `${effect}请输入处置原因（${wordOf(action)}）`);
  if (!reason) return;
  // For the other actions the score stays undefined, which passes the check below. Only an empty
  // answer to this question stops the disposal.
  const score = action === "score_adjust" ? answerTo(button, "信誉分调整值，可为负数", "-5") : undefined;
  if (score === "") return;
  // The score change is left out of the wish altogether unless one was typed. Text that does not
  // convert gives NaN and stops at the next line, while an absent value passes, as
  // Number.isNaN(undefined) is false.
  const wish = { userId, action, reason, ...(score && { scoreDelta: Number(plainAmount(score)) }) };
  if (Number.isNaN(wish.scoreDelta)) return notify(`调整值“${score}”不是数字，请填写如 -5`);
  // Serves three cases: success, a failure that the server did answer, and the tidying up of the
  // keyed write.
  const forget = () => forgetAnswers(button);
  const write = { prefix: "violation", scope: [userId, wish], name: "用户处置", tidyUp: forget };
  try {
    await keyedWrite(write, (idempotencyKey) =>
      api("POST /admin/violations", { body: { ...wish, idempotencyKey } }),
    );
  } catch (error) {
    // Proposed again, a ban that was thought better of would be three times Enter away.
    if (!isUnanswered(error)) forget();
    // Passed on to whoever ran the action; the success notice and the new read below are skipped.
    throw error;
  }
  forget();
  notify("用户处置已写入真实后端");
  // The user's listings and withdrawals on the same page now carry a warning.
  void readShownPage();
}

/** A colleague may have banned him since, for another reason than the one that is settled. */
async function liftedText(userId: string) {
  const { items } = await api("GET /admin/violations", { query: { userId, limit: 200 } });
  // The table of effects doubles as the list of actions that shut a user out, so score changes and
  // the like are passed over. The first match is the latest one only as long as the server lists
  // the newest first.
  const last = items.find(({ action }) => action in effects);
  return last ? `将解除${wordOf(last.action)}（${timeText(last.createdAt)}）：${last.reason}\n` : "";
}
