import { membershipPlans, ownCommerce } from "../client/account";
import { byId, closest, onInside } from "../common/dom";
import { drawnChoice, type Field, isChanged, isField } from "../common/draw";
import { html } from "../common/markup";
import { ownTask } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { openRule } from "../publisher/rules";
import { platformOpinion } from "../publisher/task-card";
import { readTogether } from "../shell/lists";
import { redrawNow } from "../shell/redraw";
import { catchSecondTap } from "../shell/second-tap";
import { notify, showToast } from "../shell/toast";
import type { View } from "../shell/views";
import { forgetPublisherRecharge } from "../wallet/publisher-recharge";
import { wallet } from "../wallet/wallet";
import { basicsStage, changeBy, changesByHost } from "./basics-stage";
import { type Fault, previewFault, stageOneFault } from "./checks";
import { clearFault, markFault } from "./faults";
import { moveStep, type PublishForm } from "./form";
import { change, dropForm, isKept, keep, openedForm, setOpenedForm } from "./kept-forms";
import { openNameLibrary } from "./name-library";
import { offerOlder, putInOlder } from "./newer-versions";
import { openFormPreview } from "./preview";
import { openRegionPicker } from "./region-picker";
import { removeDraft } from "./requests";
import { mayBeSent, sentShare, settleDoubt } from "./sent-forms";
import { askToRemoveStep, openStepEditor, openStepTypes, returnToUnsaved } from "./step-sheets";
import { stepsFoot, stepsStage } from "./steps-stage";

/** Opens it as it was, over the view to which its back button leads. */
export function openForm(form: PublishForm) {
  const { stage, editedStep } = form;
  clearFault();
  publisherPage.open(viewOf(form, 1));
  setOpenedForm(form);
  keep(form, { isOpen: true });
  if (stage === 2) showStage(form, 2);
  if (editedStep) openStepEditor(form, editedStep);
}

function showStage(form: PublishForm, stage: 1 | 2) {
  publisherPage.open(viewOf(form, stage));
  keep(form, { stage });
}

/** Goes on to the steps unless something on the first stage is wrong. */
export function goToSteps(form: PublishForm) {
  const fault = stageOneFault(form);
  if (fault) return showFault(form, fault);
  showStage(form, 2);
  // The button that pays now stands where this one was: a second tap must not press it.
  catchSecondTap();
}

export function showFault(form: PublishForm, fault: Fault) {
  if (!["stepDetails", "taskUrl", "rulesAccepted"].includes(fault.field)) showStage(form, 1);
  markFault(fault);
  showToast(fault.message);
}

const headings = { create: "发布悬赏", edit: "修改悬赏", clone: "克隆悬赏" };

export const rulesButton = () =>
  html`<button type="button" class="publisher-type-rules-action" id="publisherCreateButton" data-publisher-action="show-publisher-rules">规则说明</button>`;

function viewOf(form: PublishForm, stage: 1 | 2): View {
  const shared = {
    id: form.name,
    draw: () => drawForm(form, stage),
    read: () => readTogether(wallet, ownCommerce, membershipPlans, { read: () => settleDoubt(form) }),
  };
  if (stage === 1) {
    return {
      ...shared,
      kind: "form",
      title: `${headings[form.mode]}（${form.category}）`,
      headButton: rulesButton,
      foot: () =>
        html`<button type="button" class="btn primary wide" data-publisher-action="next-form-stage">下一步：设置步骤</button>`,
      left: () => leave(form),
    };
  }
  return {
    ...shared,
    kind: "form-steps",
    title: "设置操作步骤",
    headButton: () =>
      html`<button type="button" class="publisher-step-add-action" id="publisherCreateButton" data-publisher-action="add-step">添加步骤</button>`,
    foot: () => stepsFoot(form, sentShare(form)),
    left: () => keep(form, { stage: 1 }),
  };
}

/** While it is on its way nothing can be changed: what he saw is what he pays for. */
function drawForm(form: PublishForm, stage: 1 | 2) {
  const panel = (number: number) =>
    html`class="stack" data-form-stage-panel="${number}" ${number !== stage && "hidden"} ${sentShare(form) !== undefined && "disabled"}`;
  const task = ownTask(form.taskId);
  const above = html`${task && platformOpinion(task)}${offerOlder(form)}`;
  return html`<form id="publisherForm" class="publisher-basic-redesign ${stage === 2 && "publisher-step-redesign"}" data-publisher-form-mode="${form.mode}" novalidate>
  <fieldset ${panel(1)}>${stage === 1 && above}${basicsStage(form)}</fieldset>
  <fieldset ${panel(2)}>${stage === 2 && above}${stepsStage(form)}</fieldset>
</form>`;
}

function leave(form: PublishForm) {
  if (openedForm() === form) setOpenedForm(undefined);
  forgetPublisherRecharge();
  if (form.isChanged && isKept(form) && !mayBeSent(form)) {
    const wayBack = form.mode === "create" ? `再选“${form.category}”` : "再次打开";
    notify(`填写内容已保留，${wayBack}即可继续`);
  }
  if (form.isChanged || !isKept(form)) return keep(form, { isOpen: false });
  dropForm(form);
  // If this fails, the draft of the copy stays on the server, where no list shows it.
  if (form.mode === "clone") removeDraft(form).catch(() => {});
}

export function startForm() {
  const page = byId("publisherPage");
  for (const [selector, handle] of Object.entries(controls)) {
    onInside(page, "click", selector, (control) => {
      const form = openForChanges();
      if (!form) return;
      clearFault();
      handle(form, control);
    });
  }
  onInside(page, "submit", "#publisherForm", (_form, event) => event.preventDefault());
  onInside(page, "input", FIELDS, takeField);
  onInside(page, "input", "#publisherForm [type=hidden]", takeHiddenFields);
  page.addEventListener("change", takeShownFields);
  // Before any button does what it is for, also those that lead away.
  const isOnButton = ({ target }: Event) => closest(target, "button") !== null;
  page.addEventListener("click", (event) => isOnButton(event) && takeShownFields(), { capture: true });
}

const FIELDS = "#publisherForm label [name], [name=rulesAccepted]";

/** Scripts can write into it also while it is locked. */
function openForChanges() {
  const form = openedForm();
  return form && sentShare(form) === undefined ? form : undefined;
}

function takeField(field: HTMLElement) {
  const form = openForChanges();
  if (!form || !isField(field)) return;
  // A host has wanted what is not on offer.
  if (field instanceof HTMLSelectElement && field.selectedIndex < 0) field.selectedIndex = drawnChoice(field);
  else change(form, changeBy(field));
}

/**
 * A host may fill in a field without the event that tells of it: what stands there is what its user sees. All other
 * fields are left alone, because another tab may have changed them since they were drawn.
 */
export function takeShownFields() {
  if (!openForChanges()) return;
  for (const field of byId("publisherPage").querySelectorAll<Field>(FIELDS)) {
    if (!isChanged(field)) continue;
    takeField(field);
    // What the next field offers may depend on it.
    redrawNow();
  }
}

function takeHiddenFields() {
  const form = openForChanges();
  if (!form) return;
  const changes = changesByHost(form, new FormData(byId<HTMLFormElement>("publisherForm")));
  if (Object.keys(changes).length === 0) return;
  change(form, changes);
  // The same script may go on to the next field, and what is drawn would pass for written.
  redrawNow();
}

const controls: Record<string, (form: PublishForm, control: HTMLElement) => void> = {
  "[data-project-name-open]": (form) => openNameLibrary(form.bountyName, (choice) => change(form, choice)),
  "[data-region-picker-open]": (form) =>
    openRegionPicker(form.regions, (regions) => change(form, { regions })),
  '[data-publisher-action="next-form-stage"]': goToSteps,
  '[data-publisher-action="prev-form-stage"]': (form) => showStage(form, 1),
  '[data-publisher-action="add-step"]': openStepTypes,
  '[data-publisher-action="preview-task"]': preview,
  "[data-publisher-older]": putInOlder,
  "[data-publisher-rule-link]": () => openRule("publish-rule"),
  "[data-step-summary], [data-step-action]": pressOnStep,
};

function preview(form: PublishForm) {
  const fault = previewFault(form);
  if (fault) showFault(form, fault);
  else openFormPreview(form);
}

function pressOnStep(form: PublishForm, control: HTMLElement) {
  const step = form.steps.find(
    ({ key }) => key === closest(control, "[data-step-editor]")?.dataset.stepEditor,
  );
  const action = control.dataset.stepAction;
  if (!step) return;
  if (!action) return void (returnToUnsaved(form) || openStepEditor(form, step));
  if (action === "remove") return askToRemoveStep(form, step);
  moveStep(form, step.key, action === "up" ? -1 : 1);
  change(form);
}
