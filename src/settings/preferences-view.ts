/*
 * Draws the notification settings page and writes the form back to the account. `openPreferences`
 * hands the page its read and draw functions, and the form is drawn from the shared `preferences`
 * value. `savePreferences` compares the fields with what was drawn, sends the whole set together
 * with the changed part, and puts the reply back into `preferences`. The field names in the markup
 * are the link between the two halves, so they must stay equal to the keys of the contract type.
 */
import type { NotificationPreferences } from "../../contract/account";
import { defaultPreferences, quietHoursFault } from "../../rules/preferences";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { holds, writeOrCheck } from "../client/unkeyed-writes";
import { changedOnly } from "../common/changed-fields";
import { byId, fieldOf, onInside } from "../common/dom";
import { isChanged } from "../common/draw";
import { html } from "../common/markup";
import { whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { notify } from "../shell/toast";
import { hero } from "./parts";

const preferences = remote(
  async () => (await api("GET /notification-preferences")).preferences,
  defaultPreferences,
);

export function openPreferences() {
  openService({
    kind: "settings-notifications",
    title: "通知设置",
    draw: () => whenRead(preferences, () => draw(preferences.value), "正在读取通知偏好…"),
    read: preferences.read,
    takesBack: staysToSave,
  });
}

/** A switch looks as if it held at once. */
function staysToSave(): boolean {
  const page = byId("kvlRealServicePage");
  if (page.querySelector(".busy")) return false; // being saved
  // True means that the user stays: something differs from what was drawn and the question was
  // declined. With nothing changed, `some` is false and no question is asked.
  return (
    [...page.querySelectorAll("input")].some(isChanged) && !confirm("通知设置的修改还没有保存，确认离开吗？")
  );
}

export function startPreferences() {
  const page = byId("kvlRealServicePage");
  // The clock of many phones offers no way to empty its field.
  onInside(page, "click", "[data-quiet-hours-clear]", () => {
    // Both fields go together, since one time alone is no valid pair. Nothing is sent until the
    // form is submitted.
    for (const name of ["quietHoursStart", "quietHoursEnd"]) fieldOf(page, name).value = "";
  });
}

function draw(saved: NotificationPreferences) {
  const choice = (name: "inAppEnabled" | "smsEnabled" | "securitySmsEnabled", title: string, note: string) =>
    html`<label class="row"><span><b>${title}</b><small>${note}</small></span><input type="checkbox" class="switch" name="${name}" ${saved[name] && "checked"} /></label>`;
  return html`${hero("bell", "通知与免打扰", "选择希望接收的业务消息，并设置自己的安静时间")}
<form class="stack" data-phase6-notification-preference-form>
  <section class="card rows">
    ${choice("inAppEnabled", "站内业务通知", "任务、资金和平台处理进度")}
    ${choice("smsEnabled", "业务短信", "重要业务状态变化短信提醒")}
    ${choice("securitySmsEnabled", "账号安全短信", "登录与账号安全风险提醒")}
  </section>
  <section class="card settings-card">
    <header><h2>免打扰时间</h2><button type="button" class="btn small" data-quiet-hours-clear>清空</button><small>开始与结束时间需要同时设置</small></header>
    <div class="pair">
      <label class="field">开始时间<input type="time" name="quietHoursStart" value="${saved.quietHoursStart}" /></label>
      <label class="field">结束时间<input type="time" name="quietHoursEnd" value="${saved.quietHoursEnd}" /></label>
    </div>
  </section>
  <input type="hidden" name="timezone" value="${saved.timezone}" />
  <button type="submit" class="btn primary wide">保存通知设置</button>
  <p class="note info">安全类站内通知不能关闭；保存后设置会写入当前真实账号。</p>
</form>`;
}

export async function savePreferences(form: HTMLElement) {
  const field = (name: keyof NotificationPreferences) => fieldOf(form, name);
  const values = {
    inAppEnabled: field("inAppEnabled").checked,
    smsEnabled: field("smsEnabled").checked,
    securitySmsEnabled: field("securitySmsEnabled").checked,
    timezone: field("timezone").value || defaultPreferences.timezone,
  };
  // An empty time field gives an empty string, which is sent as null to say that no hour is set.
  const quietHours = {
    quietHoursStart: field("quietHoursStart").value || null,
    quietHoursEnd: field("quietHoursEnd").value || null,
  };
  const fault = quietHoursFault(quietHours);
  if (fault) return notify(fault);
  // The two hours count as one change. If only the start moves from 22:00 to 23:00, `changes`
  // still carries the untouched end, so the pair is never sent or checked by halves.
  const areHoursChanged = Object.keys(changedOnly(quietHours, field)).length > 0;
  const changes = { ...changedOnly(values, field), ...(areHoursChanged && quietHours) };
  const whole: NotificationPreferences = { ...values, ...quietHours };
  // Later spreads win: the server's reply overrides what was sent, which overrides the value held
  // before.
  const write = api("PUT /notification-preferences", { body: { ...whole, changes } }).then((saved) =>
    preferences.set({ ...preferences.value, ...whole, ...saved.preferences }),
  );
  // The check is a function so that it looks at `preferences.value` when it is called, not at the
  // value from before the write. It compares the changed fields alone.
  await writeOrCheck(write, preferences, () => holds(preferences.value, changes));
  notify("通知偏好已保存到真实账号");
}
