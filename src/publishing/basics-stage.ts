/*
 * Draws the first stage from the form and turns what its fields say back into changes of that
 * form; nothing is stored here. Visible fields come back through changeBy, where some selects are
 * read by position, so the lists that draw their options also decode them. Hidden fields carry
 * values for host pages, and changesByHost finds what a host wrote by comparing them with what the
 * form would draw now. Both return partial forms and leave applying them to the caller.
 */
import { taskLimits } from "../../contract/choices";
import type { Device } from "../../contract/tasks";
import { icon } from "../common/dom";
import { type Field, isChoice } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { costRows } from "./cost";
import { faultNote } from "./faults";
import { limitChoices, type PublishForm, type Repeat, repeating, repeats, type TimeLimit } from "./form";
import { regionsLabel } from "./regions";

/** The first stage of the form: everything but the steps. */
export function basicsStage(form: PublishForm): Markup {
  // Notes are asked for by the field names that faults carry, which differ from the inputs' names
  // in two rows: quantity shows the note for totalSlots, and the region button the one for
  // regions.
  return html`${hiddenFields(form)}
<section class="card rows">
  ${nameButton(form)}${faultNote("bountyName")}
  <label class="row" data-basic-field="title">${[
    html`<span><span class="must">悬赏标题</span><small>最多${taskLimits.titleCharacters}个字</small></span>`,
    html`<input name="title" maxlength="${taskLimits.titleCharacters}" autocomplete="off" placeholder="项目核心短标题" value="${form.title}">`,
  ]}</label>${faultNote("title")}
  <label class="field" data-basic-field="description">${[
    html`<span class="must">任务描述</span>`,
    html`<textarea name="description" maxlength="200" placeholder="参加条件、完成目标、禁止事项及补充说明">${form.description}</textarea>`,
  ]}</label>${faultNote("description")}
</section>
<section class="card rows">
  ${limitRow(form, "submitLimitMinutes", "提交时间")}
  ${limitRow(form, "reviewLimitMinutes", "审核时间", "未按时审核，将自动通过并结算")}
  ${selectRow(
    "device",
    "设备类型",
    devices.map(([value, text]) => option(value, text, value === form.device)),
  )}
  <button type="button" class="row" data-region-picker-open data-basic-field="regionMode"><span>地区</span><b>${regionsLabel(form.regions)}</b>${icon("next", "small")}</button>${faultNote("regions")}
  ${repeatRows(form)}
</section>
<section class="card rows">
  <label class="row" data-basic-field="unitReward">${[
    html`<span class="must">悬赏单价</span>`,
    html`<input name="unitReward" inputmode="decimal" maxlength="12" autocomplete="off" placeholder="请输入悬赏单价" value="${form.unitReward}">`,
  ]}</label>${faultNote("unitReward")}
  <label class="row" data-basic-field="quantity">${[
    html`<span class="must">悬赏名额</span>`,
    html`<input name="quantity" inputmode="numeric" maxlength="9" autocomplete="off" placeholder="最低${taskLimits.slots.least}个" value="${form.quantity}">`,
  ]}</label>${faultNote("totalSlots")}
  <div role="group" aria-label="费用预估"><dl class="bill">${costRows(form, { offersLowerFee: true })}</dl></div>
</section>
<section class="fine"><b>提示</b><p>1. 服务费率、会员权益和应支付金额以当前账户的真实报价为准。</p><p>2. 同名、同类或违反平台规则的任务可能进入人工复核。</p></section>`;
}

/** What a field says now, as a change of the form. */
export function changeBy(field: Field): Partial<PublishForm> {
  // Apart from the two selects read by position, a control's name is used directly as the member
  // of the form, so renaming an input here breaks its way back. Text stays as typed: price and
  // quantity are kept as strings.
  const { name, value } = field;
  if (isChoice(field)) return { [name]: field.checked };
  if (!(field instanceof HTMLSelectElement)) return { [name]: value };
  if (name === "device") return { device: devices[field.selectedIndex]?.[0] ?? "all" };
  // Two choices of this field have the same value, so its position tells which one was chosen.
  if (name === "repeatMode") return repeating(repeatOrder[field.selectedIndex] ?? "once");
  // The remaining selects hold minutes or counts. They must become numbers, because the options
  // are marked as chosen by strict comparison: "60" would not match 60.
  return { [name]: Number(value) };
}

const devices: [Device, string][] = [
  ["all", "不限设备"],
  ["android", "仅安卓"],
  ["ios", "仅苹果"],
];

/**
 * Serves both to draw the options and to read the chosen position back in changeBy. Position 2 is
 * "daily" in both directions, so sorting or filtering just one of them would store the wrong mode.
 */
const repeatOrder: Repeat[] = ["hideSame", "once", "daily", "multi"];

const nameNotes = { existing: "", approved: "名称库已审核", new: "新名称 · 将随本次任务提交审核" };

function nameButton({ bountyName, nameSource }: PublishForm) {
  const note = bountyName && nameNotes[nameSource];
  return html`<button type="button" class="row ${!bountyName && "is-empty"}" data-project-name-open data-basic-field="bountyName">${[
    html`<span class="must">项目名称</span>`,
    html`<b>${bountyName || "推广的APP名称/项目名称"}${note && html`<small>${note}</small>`}</b>`,
    icon("next", "small"),
  ]}</button>`;
}

function limitRow(form: PublishForm, name: TimeLimit, caption: string, note = "") {
  // Zero stands for no stored limit. A stored one that is not on offer is put first with its own
  // label, so that an older setting can still be shown and kept.
  const stored = form.storedLimits?.[name] ?? 0;
  const choice = (minutes: number, prefix = "") => {
    // Whole days are told in days, the rest in hours: 2880 becomes 2天, 720 becomes 12小时 and 90
    // becomes 1.5小时.
    const duration = minutes % 1440 === 0 ? `${minutes / 1440}天` : `${minutes / 60}小时`;
    return option(minutes, prefix + duration, minutes === form[name]);
  };
  const kept = stored > 0 && !limitChoices.includes(stored) ? [choice(stored, "原设置 · ")] : [];
  return selectRow(name, caption, [...kept, ...limitChoices.map((minutes) => choice(minutes))], note);
}

function repeatRows({ repeat, repeatMax }: PublishForm) {
  const [caption, unit] = repeat === "daily" ? ["重复天数", "天"] : ["重复次数", "次"];
  const modes = repeatOrder.map((name) => option(repeats[name].mode, repeats[name].text, name === repeat));
  // A count of 0 means no limit and gets words instead of a unit; 3 reads 3天 under "daily" and 3次
  // otherwise.
  const counts = repeats[repeat].counts.map((count) =>
    option(count, count ? count + unit : "不限制", count === repeatMax),
  );
  return html`${selectRow("repeatMode", "做单次数", modes)}${selectRow("repeatMax", caption, counts)}`;
}

function selectRow(name: string, caption: string, options: Markup[], note = "") {
  const isFixed = options.length === 1;
  // The note has to follow the label directly: markFault goes from the note to its previous
  // sibling to find the control that it focuses.
  return html`<label class="row ${isFixed && "is-fixed"}" data-basic-field="${name}">${[
    html`<span>${caption}${note && html`<small>${note}</small>`}</span>`,
    html`<select name="${name}" aria-label="${caption}">${options}</select>`,
    icon("down", "small"),
  ]}</label>${faultNote(name)}`;
}

const option = (value: string | number, text: string, isChosen: boolean) =>
  html`<option value="${value}" ${isChosen && "selected"}>${text}</option>`;

/** Host pages find the form's values by these names. */
const hiddenValues = (form: PublishForm) => ({
  reviewMode: "standard",
  bountyName: form.bountyName,
  projectNameSource: form.nameSource,
  projectNameId: form.nameId,
  taskUrl: form.entry.url,
  regionMode: form.regions ? "specified" : "all",
  regions: form.regions.trim(),
  qrProtected: "on",
});

/** What a host has written into the hidden fields, as a change of the form. */
export function changesByHost(form: PublishForm, fields: FormData): Partial<PublishForm> {
  // The form as it stands is the measure, so the page must have been redrawn since its last
  // change; otherwise an old drawn value would count as written by the host.
  const drawn = hiddenValues(form);
  const written = (name: keyof typeof drawn) => {
    // Each name must be in the form data, since String would turn a missing one into the text
    // "null". Disabled fields are left out of it, but takeHiddenFields turns back while the form
    // is locked.
    const value = String(fields.get(name)).trim();
    return value === drawn[name].trim() ? undefined : value;
  };
  const [bountyName, url] = [written("bountyName"), written("taskUrl")];
  const [mode, regions] = [written("regionMode"), written("regions")];
  // An empty text is a real change, hence the tests against undefined. Regions written without a
  // mode count as specified. "specified" without regions gives a single space, which is truthy and
  // so draws as "specified" again, while "all" gives an empty text. A written name or address also
  // drops the id or step key that belonged to the former one.
  return {
    ...(bountyName !== undefined && { bountyName, nameSource: "existing", nameId: "" }),
    ...(url !== undefined && { entry: { url, stepKey: "" } }),
    ...((mode ?? regions) !== undefined && {
      regions: (mode ?? "specified") === "specified" ? regions || " " : "",
    }),
  };
}

/**
 * The checkbox and the category are for reading only: changesByHost compares neither, so writing
 * into them changes nothing in the form.
 */
function hiddenFields(form: PublishForm) {
  return html`<div hidden>
  ${Object.entries(hiddenValues(form)).map(([name, value]) => html`<input type="hidden" name="${name}" value="${value}">`)}
  <input type="checkbox" name="hideSameBountyAfterCompletion" ${form.repeat === "hideSame" && "checked"}>
  <span data-publisher-readonly-type><input type="hidden" name="category" value="${form.category}"></span>
</div>`;
}
