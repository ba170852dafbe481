import { api } from "../client/api";
import type { Action } from "../client/area";
import { whenPasswordIsNeeded } from "../client/session";
import { byId, fieldOf } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { closeDialog, confirmShown, dialogButtons, openDialog, shownDialog } from "../shell/dialog";
import { comeBetween } from "../shell/place";
import { passwordField } from "./password-field";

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

/** Whether the user has proved it. Several writes that need it at once share one question. */
function askForPassword(): Promise<boolean> {
  if (!shownDialog(frame)) answer = ask();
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
          await api("POST /auth/password/prove", { body: { password } });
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
  return html`<form class="stack" data-password-question><p>确认是你本人后，刚才的操作会继续</p>
${passwordField("登录密码", "password", "current-password", "请输入当前登录密码")}
<button type="button" class="link" data-phase6-forgot>忘记密码？</button>
${dialogButtons(confirm)}</form>`;
}

/** Nobody else may answer it. */
export const forgetPasswordQuestion = () => closeDialog(frame);
