import { SHORTEST_AUTO_REPLY } from "../../contract/choices";
import type { Body } from "../../contract/endpoint";
import type { ChangeTaskSettings, TaskSettings } from "../../contract/publisher";
import { addHours, addMinutes } from "../../rules/deadlines";
import { displayPeriod } from "../../rules/display-hours";
import { changedSettings } from "../../rules/task-settings";
import { api } from "../client/api";
import { type Remote, remote } from "../client/remote";
import { holds, writeOrCheck } from "../client/unkeyed-writes";
import { changedOnly } from "../common/changed-fields";
import { byId, fieldOf, icon } from "../common/dom";
import { isChanged } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { fieldTimeText, shortTimeText, stampText, timeOfField } from "../common/time-text";
import { keepToolData } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { viewStates } from "../publisher/view-states";
import { whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { inputOf, saveAndLeave, submitButton, switchRow } from "./tool-page";

interface SettingsPage {
  id: string;
  settings: Remote<TaskSettings | undefined>;
  /** The display hours as they stand in the form */
  hours?: TaskSettings["displaySchedule"];
  /** Switches that a typed time has turned on, and no finger since */
  turnedOn: Set<string>;
  /** Quick replies that go when it is saved */
  removed: Set<string>;
}

const pages = viewStates<SettingsPage>();

function openSettings(
  id: string,
  view: { kind: string; title: string; button: Markup },
  draw: (settings: TaskSettings, page: SettingsPage) => Markup,
) {
  const settings = remote<TaskSettings | undefined>(
    async () => (await api("GET /publisher/tasks/:id/settings", { id })).settings,
    undefined,
    { follow: (read) => keepToolData(id, { settings: read }) },
  );
  const page = { id, settings, turnedOn: new Set<string>(), removed: new Set<string>() };
  publisherPage.open(
    pages.with(page, {
      ...view,
      id,
      draw: () => whenRead(settings, () => html`${settings.value && draw(settings.value, page)}`),
      foot: () => settings.value && view.button,
      read: settings.read,
    }),
  );
}

type Changes = Body<typeof ChangeTaskSettings>["changes"] & {};

function settingsAfter(settings: TaskSettings, changes: Changes) {
  const { expiryPauseAt = settings.expiryPauseAt } = changes;
  return { ...changedSettings(settings, changes), expiryPauseAt };
}

/** Sends the members that the form shows whole. */
function save(
  { id, settings }: SettingsPage,
  changes: Changes,
  shown: (whole: ReturnType<typeof settingsAfter>) => Changes,
) {
  if (!settings.value) return;
  const body = { ...shown(settingsAfter(settings.value, changes)), changes };
  // Sent again, it would change nothing.
  const hasArrived = () =>
    settings.value !== undefined && holds(settings.value, settingsAfter(settings.value, changes));
  const write = () =>
    writeOrCheck(
      api("PUT /publisher/tasks/:id/settings", { id, body }).then((reply) => keepToolData(id, reply)),
      settings,
      hasArrived,
    );
  const word = __DEMONSTRATION__ ? `${publisherPage.shown()?.title}已保存` : "设置已保存到真实后端";
  return saveAndLeave(write, word);
}

export function openReplies(id: string) {
  const button = submitButton("reply", "保存快捷回复和自动回复");
  openSettings(id, { kind: "replies", title: "快捷回复", button }, drawReplies);
}

const keptReplies = ({ settings, removed }: SettingsPage) =>
  settings.value?.quickReplies.filter((reply) => !removed.has(reply)) ?? [];

function drawReplies({ autoReply }: TaskSettings, page: SettingsPage): Markup {
  const rows = keptReplies(page).map(
    (reply, position) =>
      html`<li class="row publisher-reply-row">${[
        html`<span class="lines">${reply}</span>`,
        html`<button type="button" class="close" data-reply-remove="${position}" aria-label="删除">${icon("close", "small")}</button>`,
      ]}</li>`,
  );
  return html`<p class="workspace-note">常用回复由后端跨设备保存；自动回复只在会员首次发送任务消息时真实写入会话一次。</p>
<section class="card">
  <ul id="publisherReplyList">${rows}</ul>
  <label class="field">新增回复<textarea id="publisherReplyInput" maxlength="500" placeholder="新增一条快捷回复"></textarea></label>
</section>
<section class="card rows">
  ${switchRow("publisherAutoReplyEnabled", "首次消息自动回复", "每个任务会话仅自动发送一次", autoReply.enabled)}
  <div class="field"><textarea id="publisherAutoReplyMessage" maxlength="500" aria-label="自动回复内容" placeholder="开启时请填写至少${SHORTEST_AUTO_REPLY}个字">${autoReply.message}</textarea></div>
</section>`;
}

export function removeReply(position: number) {
  const page = pages.shown();
  page?.removed.add(keptReplies(page)[position] ?? "");
  redraw();
}

export function saveReplies() {
  const page = pages.shown();
  if (!page) return;
  const fields = {
    enabled: inputOf("publisherAutoReplyEnabled"),
    message: inputOf("publisherAutoReplyMessage"),
  };
  const autoReply = { enabled: fields.enabled.checked, message: fields.message.value.trim() };
  const changes = {
    addedReplies: [inputOf("publisherReplyInput").value.trim()].filter(Boolean),
    removedReplies: [...page.removed],
    autoReply: changedOnly(autoReply, (name) => fields[name]),
  };
  return save(page, changes, ({ quickReplies, autoReply }) => ({ quickReplies, autoReply }));
}

export function openTimes(id: string) {
  const tomorrow = addHours(new Date(serverNow()), 24);
  const view = { kind: "time", title: "时间设置", button: submitButton("time", "确认设置") };
  openSettings(id, view, (settings, { hours }) => drawTimes(settings, tomorrow, hours));
}

const timesOf = {
  publisherTimeEnabled: ["publisherTimeStart", "publisherTimeEnd"],
  publisherExpiryPauseEnabled: ["publisherExpiryPauseAt"],
};

/** A typed time is meant to hold, until it is taken back. Also keeps the sentence about the single mode true. */
export function followTimes({ id }: HTMLElement) {
  const page = pages.shown();
  if (!page) return;
  page.turnedOn.delete(id);
  for (const [name, times] of Object.entries(timesOf)) {
    if (!times.includes(id)) continue;
    const ownSwitch = inputOf(name);
    const isTyped = times.map(inputOf).some((field) => isChanged(field) && field.value !== "");
    if (isTyped && !ownSwitch.checked) page.turnedOn.add(name);
    if (isTyped || page.turnedOn.delete(name)) ownSwitch.checked = isTyped;
  }
  page.hours = hoursInForm();
  redraw();
}

const hourFields = () => ({
  enabled: inputOf("publisherTimeEnabled"),
  /** The first of the two, 循环模式 */
  mode: fieldOf(byId("publisherPage"), "publisherTimeMode"),
  start: inputOf("publisherTimeStart"),
  end: inputOf("publisherTimeEnd"),
});

function hoursInForm(): TaskSettings["displaySchedule"] {
  const { enabled, mode, start, end } = hourFields();
  return {
    enabled: enabled.checked,
    mode: mode.checked ? "daily" : "once",
    start: start.value || "00:00",
    end: end.value || "23:59",
  };
}

function onceText(hours: { start: string; end: string }): string {
  const { from, until } = displayPeriod(hours, new Date(serverNow()));
  const [first, last] = [from, addMinutes(until, -1)].map((time) => shortTimeText(time.toISOString()));
  return `只在 ${first} 至 ${last} 展示一次，`;
}

function drawTimes(
  { displaySchedule, expiryPauseAt, expiryPausedAt }: TaskSettings,
  tomorrow: Date,
  hours = displaySchedule,
): Markup {
  const { enabled, mode, start, end } = displaySchedule;
  const choice = (value: typeof mode, label: string, note: string) =>
    html`<label class="row boxed">${[
      html`<input type="radio" class="radio" name="publisherTimeMode" value="${value}" ${value === mode && html`checked`}>`,
      html`<span><b>${label}</b><small>${note}</small></span>`,
    ]}</label>`;
  return html`<p class="workspace-note">展示时段与到期暂停分别控制，可以同时开启，互不覆盖。</p>
<section class="card stack workspace-form">
  ${switchRow("publisherTimeEnabled", "启用展示时间", "开启后按下面的时间段自动展示", enabled)}
  <div class="pair">${choice("daily", "循环模式", "每日重复")}${choice("once", "单次模式", "指定日期")}</div>
  <div class="pair">
    <label class="field">开始时间<input type="time" id="publisherTimeStart" value="${start}"></label>
    <label class="field">结束时间<input type="time" id="publisherTimeEnd" value="${end}"></label>
  </div>
  ${hours.enabled && hours.mode === "once" && html`<p class="note info"><span>${onceText(hours)}<br>之后任务自动暂停。</span></p>`}
  <small>结束早于开始表示跨过午夜，两者相同表示全天。</small>
</section>
<section class="card stack workspace-form">
  ${switchRow("publisherExpiryPauseEnabled", "到期暂停", "到指定日期时间后自动暂停任务", expiryPauseAt !== null)}
  <label class="field">暂停时间<input type="datetime-local" id="publisherExpiryPauseAt" value="${fieldTimeText(expiryPauseAt ?? tomorrow)}"></label>
  ${expiryPausedAt && html`<dl class="bill"><div><dt>最近一次自动暂停</dt><dd>${stampText(expiryPausedAt)}</dd></div></dl>`}
  <small>开启后，任务到期会自动切换为“已暂停”。循环或单次展示设置会原样保留，之后恢复任务时仍继续沿用。</small>
  <small>自动暂停也会结束推荐和置顶：推荐剩余天数不退回，未过期的置顶时长退回置顶包。</small>
</section>`;
}

export function saveTimes() {
  const page = pages.shown();
  if (!page) return;
  const [pauses, pauseAt] = [inputOf("publisherExpiryPauseEnabled"), inputOf("publisherExpiryPauseAt")];
  const expiryPauseAt = pauses.checked ? timeOfField(pauseAt.value) : null;
  if (expiryPauseAt === undefined) return notify("请选择到期暂停时间");
  const isPauseChanged = isChanged(pauses) || (pauses.checked && isChanged(pauseAt));
  const displaySchedule = changedOnly(hoursInForm(), (name) => hourFields()[name]);
  const changes = { displaySchedule, ...(isPauseChanged && { expiryPauseAt }) };
  return save(page, changes, ({ displaySchedule, expiryPauseAt }) => ({ displaySchedule, expiryPauseAt }));
}
