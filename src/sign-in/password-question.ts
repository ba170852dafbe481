import { api } from "../client/api";
import { isGone } from "../client/api-error";
import type { Action } from "../client/area";
import { keepPasswordProof } from "../client/password-proof";
import { whenPasswordIsNeeded } from "../client/session";
import { byId, fieldOf } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { closeDialog, confirmShown, dialogButtons, openDialog, shownDialog } from "../shell/dialog";
import { comeBetween } from "../shell/place";
import { redraw } from "../shell/redraw";
import { forgotLink, passwordField } from "./password-field";

/* Whoever finds a phone has its session too, but not the password: what would rob the owner asks for that. */

export const passwordQuestionActions: Action[] = [
  { control: "[data-password-question]", on: "submit", run: confirmShown },
];

const frame = "passwordDialog";

/** The console asks too, and covers the window beside the app's frame: there the question lies over both. */
export function startPasswordQuestion() {
  byId("previewStage").append(byId(frame));
  whenPasswordIsNeeded(askForPassword);
}

let answer = Promise.resolve(false);
/** What waits for the password. Somebody else may have begun it, and left the phone like this. */
let operations: string[] = [];

/** Whether the user has proved it. Several writes that need it at once share one question. */
function askForPassword(operation: string): Promise<boolean> {
  const isOpen = shownDialog(frame);
  operations = [...(isOpen ? operations : []), operation || "刚才的操作"];
  if (isOpen) redraw();
  else answer = ask();
  return answer;
}

function ask() {
  return new Promise<boolean>((resolve) => {
    const goOn = comeBetween(() =>
      openDialog({
        frame,
        title: "请输入登录密码",
        draw: question,
        confirm: async (dialog) => {
          const password = fieldOf(byId(frame), "password").value;
          const proved = await api("POST /auth/password/prove", {
            body: { password, keepsProof: true },
          }).catch((error) => {
            // To a basic server, only a new sign-in proves it.
            throw isGone(error) ? new Error("请重新登录后再操作") : error;
          });
          keepPasswordProof(proved.passwordProof ?? "");
          resolve(true);
          goOn(() => closeDialog(dialog));
        },
        left: () => resolve(false),
      }),
    );
    fieldOf(byId(frame), "password").focus();
  });
}

function question(): Markup {
  const confirm = html`<button type="submit" class="btn primary">确认</button>`;
  return html`<form class="stack" data-password-question><p>确认后将立即执行：${[...new Set(operations)].map((operation) => html`<br /><b>${operation}</b>`)}</p>
<p class="note">不是你本人要做的，请点“取消”</p>
${passwordField("登录密码", "password", "current-password", "请输入当前登录密码")}
${forgotLink}
${dialogButtons(confirm)}</form>`;
}

/** Nobody else may answer it. */
export const forgetPasswordQuestion = () => closeDialog(frame);
