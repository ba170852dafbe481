/*
 * Runs the sheets in which a step's type is chosen, its content is written or the step is removed.
 * The editor works on a copy that lies in the form as editedStep; input changes that copy and
 * keeps the form, and the listed step follows only when saving has passed the checks. When a sheet
 * is left, a written but unsaved copy moves to leftStep, from where it can be taken up again. Two
 * module variables hold the form at hand and the picture being made smaller. startStepSheets has
 * to run first to connect the layer's events.
 */
import {
  PICTURE_BYTES,
  PICTURE_MEGABYTES,
  PICTURE_TOO_LARGE,
  TOO_MANY_STEPS,
  taskLimits,
} from "../../contract/choices";
import {
  fitsCard,
  hasPicture,
  isWebAddress,
  TOO_MANY_LINES,
  WORDS_BEHIND_ADDRESS,
} from "../../rules/publishing-checks";
import { byId, icon, onInside } from "../common/dom";
import { type Field, isChanged, isField } from "../common/draw";
import { html } from "../common/markup";
import { statusMessage } from "../common/problem";
import { closeDialog, confirmShown, type Dialog, openDialog } from "../shell/dialog";
import { openPicker, shrinkPicture, tileAddress } from "../shell/pictures";
import { redrawNow } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { type Fault, unsavedFault } from "./checks";
import { clearFault, faultNote, markFault } from "./faults";
import { isWritten, newStep, type PublishForm, putStep, removeStep, type Step } from "./form";
import { holdPicture, shownAddress } from "./held-pictures";
import { change, isKept, keep } from "./kept-forms";
import { isStepType, stepTypes } from "./step-types";
import { stepMark } from "./steps-stage";

/** The form whose step is chosen, written or removed */
let edited: PublishForm | undefined;
/** The picture that is being made smaller. One chosen later, or closing the sheet, makes it unwanted. */
let reading: File | undefined;

const layer = () => byId("publisherStepLayer");

export function startStepSheets() {
  onInside(layer(), "click", "[data-step-type]", ({ dataset: { stepType: type } }) => {
    // A new step of this type that was left unsaved goes on where it was, instead of an empty one.
    if (edited && isStepType(type)) openStepEditor(edited, leftStepOf(edited, type) ?? newStep({ type }));
  });
  onInside(layer(), "click", "[data-step-confirm]", confirmShown);
  // Heard before the sheet closes: whoever cancels wants the step as it was.
  onInside(byId("publisherStepBody"), "click", "[data-step-cancel]", () => {
    // With null here, left no longer finds the step that its sheet was opened with, and sets
    // nothing aside.
    if (edited) keep(edited, { editedStep: null });
  });
  onInside(layer(), "click", "[data-step-picture]", () => openPicker("publisherStepPicture"));
  onInside(layer(), "change", "#publisherStepPicture", takePicture);
  onInside(layer(), "input", "[name]", (field) => isField(field) && takeField(field));
  // A host may fill them in without that event.
  const takeShownFields = () =>
    [...layer().querySelectorAll<Field>("[name]")].filter(isChanged).forEach(takeField);
  // Capturing comes before bubbling, so a click on the save button finds the fields already taken.
  for (const type of ["change", "click"]) layer().addEventListener(type, takeShownFields, { capture: true });
}

/**
 * A field's name is the key of the Step that it fills: instruction, proof or asset. The file input
 * has no name and is passed over.
 */
const takeField = ({ name, value }: Field) => changeStep({ [name]: value });

function openSheet(form: PublishForm, sheet: Dialog) {
  const { editedStep } = form;
  openDialog({ ...sheet, frame: "publisherStepLayer", left });
  // Set after the opening: should that make an earlier sheet leave, its left function would clear
  // this variable again.
  edited = form;

  function left() {
    // Another sheet may have opened meanwhile, for another step, which must stay.
    if (form.editedStep === editedStep) leaveStep(form);
    edited = undefined;
    reading = undefined;
    clearFault();
  }
}

/** Back and the cross throw away nothing that was written. */
function leaveStep(form: PublishForm) {
  const { editedStep, steps } = form;
  if (!editedStep) return;
  // A step that is not in the list yet gives undefined here and is compared with nothing.
  const listed = steps.find(({ key }) => key === editedStep.key);
  if (!isWritten(editedStep, listed)) return void keep(form, { editedStep: null });
  change(form, { editedStep: null, leftStep: editedStep });
  // Asked after the change, because the unsaved words are in leftStep only from then on.
  const unsaved = unsavedFault(form);
  if (unsaved) showToast(unsaved.message);
}

/** One step at most is kept unsaved: a listed one has to be saved or cancelled before another is written. */
export function returnToUnsaved(form: PublishForm): boolean {
  // Read before the editor opens, which moves leftStep back into editedStep. True tells the caller
  // to open nothing else.
  const unsaved = unsavedFault(form);
  if (!unsaved || !form.leftStep) return false;
  openStepEditor(form, form.leftStep);
  showToast(unsaved.message);
  return true;
}

/** A new step of this type that was left unsaved */
function leftStepOf({ leftStep, steps }: PublishForm, type: Step["type"]) {
  // If leftStep has the key of a listed step, it is a correction of that one, and a new step must
  // not begin with its words. Without a leftStep the comparison of types fails, and the result is
  // undefined.
  const isNew = !steps.some(({ key }) => key === leftStep?.key);
  return isNew && leftStep?.type === type ? leftStep : undefined;
}

/**
 * Locking keeps a step from being saved with its old picture while the new one is still being made
 * smaller.
 */
const buttons = (confirm: string, isLocked = false) =>
  html`<div class="actions even">${[
    html`<button type="button" class="btn" data-step-layer-close data-step-cancel>取消</button>`,
    html`<button type="button" class="btn primary" data-step-confirm ${isLocked && "disabled"}>${confirm}</button>`,
  ]}</div>`;

export function openStepTypes(form: PublishForm) {
  // The limit is checked first: a full list shows the message and opens no sheet.
  if (form.steps.length >= taskLimits.steps) return showToast(TOO_MANY_STEPS);
  if (returnToUnsaved(form)) return;
  const rows = Object.entries(stepTypes).map(
    ([type, { label, description }]) =>
      html`<button type="button" class="row" data-step-type="${type}">${stepMark(label)}<span><b>${label}</b><small>${description}</small></span>${icon("next", "small")}</button>`,
  );
  openSheet(form, { title: "选择步骤类型", draw: () => html`<div>${rows}</div>` });
}

export function askToRemoveStep(form: PublishForm, { key }: Step) {
  openSheet(form, {
    title: "移除这个步骤？",
    draw: () =>
      html`<p class="fine">移除后，本步骤填写的操作要求和核验要求将同时删除。</p>${buttons("确认移除")}`,
    confirm(dialog) {
      removeStep(form, key);
      change(form);
      closeDialog(dialog);
    },
  });
}

export function openStepEditor(form: PublishForm, step: Step) {
  // Words left unsaved for this step win over the step that was passed in. They move from leftStep
  // to editedStep in one call, so that they are not held twice. Being a copy, editedStep leaves
  // the listed step as it was until it is saved.
  const isLeft = form.leftStep?.key === step.key;
  const editedStep = { ...((isLeft && form.leftStep) || step) };
  keep(form, { editedStep, ...(isLeft && { leftStep: null }) });
  openSheet(form, {
    title: "编辑操作步骤",
    draw: () => editor(editedStep),
    confirm: (dialog) => saveStep(form, editedStep, dialog),
  });
}

function changeStep(changes: Partial<Step>) {
  // The sheets for choosing a type and for removing may have no step in hand, and a late event may
  // find no form; then nothing is written.
  if (!edited?.editedStep) return;
  // Changes the object itself and does not replace it: the open sheet's drawing, its confirm and
  // the comparison in left all hold this very object.
  Object.assign(edited.editedStep, changes);
  keep(edited);
}

function editor({ type, instruction, proof, asset }: Step) {
  const { label, help, example, picture, extra } = stepTypes[type];
  // Both fields are named proof, so takeField treats them alike; only steps of type "copy" get
  // several lines.
  const extraField =
    type === "copy"
      ? html`<textarea name="proof" maxlength="500" placeholder="${extra?.example}">${proof}</textarea>`
      : html`<input name="proof" maxlength="80" autocomplete="off" placeholder="${extra?.example}" value="${proof}">`;
  return html`<p class="fine boxed"><b>${label}</b> ${help}</p>
<label class="field"><span class="must">步骤说明</span><textarea name="instruction" maxlength="200" placeholder="${example}">${instruction}</textarea></label>${faultNote("instruction")}
${
  type === "url" &&
  html`<label class="field">${[
    html`<span class="must">填写网址</span>`,
    html`<input name="asset" inputmode="url" maxlength="2000" autocomplete="off" autocapitalize="off"
  placeholder="https://example.com/register" value="${asset}">`,
    !faultNote("asset") && html`<small>请填写以 http:// 或 https:// 开头的完整网址。</small>`,
  ]}</label>`
}
${picture && pictureField(picture, shownAddress(asset))}${faultNote("asset")}
${extra && html`<label class="field"><span class="${type === "copy" && "must"}">${extra.label}</span>${extraField}</label>${faultNote("proof")}`}
${buttons(reading ? "图片处理中…" : "保存步骤", reading !== undefined)}`;
}

/**
 * An empty address makes the tile ask for a first picture; any other is shown with the offer to
 * change it.
 */
function pictureField(name: string, address: string) {
  return html`<div class="field">
  <span class="must">${name}</span>
  <button type="button" class="tile ${!address && "proof-upload"}" data-step-picture ${address && "data-picture"}>${
    address
      ? html`<img src="${tileAddress(address)}" alt="已上传图片"><i class="badge">点击更换</i>`
      : html`${icon("camera")}选择图片`
  }</button>
  <small>支持 JPG、PNG 等图片，单张不超过 ${PICTURE_MEGABYTES}MB。</small>
  <input type="file" id="publisherStepPicture" accept="image/*" aria-label="${name}" hidden>
</div>`;
}

async function takePicture() {
  const file = byId<HTMLInputElement>("publisherStepPicture").files?.[0];
  if (!file) return;
  // Refused before reading is set, so a picture chosen earlier goes on being made smaller.
  if (file.size > PICTURE_BYTES) return markFault({ field: "asset", message: PICTURE_TOO_LARGE });
  reading = file;
  clearFault();
  // The demonstration stores pictures on this device, where it has little room.
  const shrunk = await shrinkPicture(file, __DEMONSTRATION__ ? "evidence" : "step").catch(statusMessage);
  // The wait may have outlasted the choice. If B is chosen while A is being made smaller, A ends
  // here and B is taken; after the sheet was left, reading is undefined and the result is dropped
  // as well.
  if (reading !== file) return;
  reading = undefined;
  // A failure arrives here as a string, the message that statusMessage made of it.
  if (typeof shrunk === "string") markFault({ field: "asset", message: shrunk });
  else if (edited && isKept(edited)) changeStep({ asset: holdPicture(shrunk) });
}

function saveStep(form: PublishForm, { instruction, proof, asset, ...others }: Step, dialog: Dialog) {
  // Trimmed before the checks, so spaces alone count as empty. On a fault the sheet stays open and
  // the list is not touched.
  const step = { ...others, instruction: instruction.trim(), proof: proof.trim(), asset: asset.trim() };
  const fault = stepFault(step);
  if (fault) return markFault(fault);
  putStep(form, step);
  // Comes before the closing: left then finds no edited step and sets aside nothing that has just
  // been saved.
  change(form, { editedStep: null });
  closeDialog(dialog);
  // Drawn at once, because the next line looks for the step's element, which a new step does not
  // have before.
  redrawNow();
  document.querySelector(`[data-step-editor="${step.key}"]`)?.scrollIntoView({ block: "nearest" });
}

/**
 * Gives the first fault only, in the order in which the fields stand on the sheet. The step must
 * come trimmed.
 */
function stepFault({ type, instruction, proof, asset }: Step): Fault | null {
  if (!instruction) return { field: "instruction", message: "请填写步骤说明" };
  if (!fitsCard(instruction)) return { field: "instruction", message: TOO_MANY_LINES };
  if (type === "url" && !isWebAddress(asset)) {
    return { field: "asset", message: "请填写以 http:// 或 https:// 开头的完整网址" };
  }
  // The ends are trimmed already, so whitespace found here lies inside the address.
  if (type === "url" && /\s/.test(asset)) return { field: "asset", message: WORDS_BEHIND_ADDRESS };
  if (hasPicture({ type }) && !asset) return { field: "asset", message: `请上传${stepTypes[type].picture}` };
  // Only steps of type "copy" must have a proof; elsewhere it may stay empty.
  return type === "copy" && !proof ? { field: "proof", message: "请填写需要会员复制的数据" } : null;
}
