/*
 * Shows and hides the sign-in gate and switches its single form between logging in and
 * registering. The mode is kept in the gate's `data-mode` attribute: `setAuthMode` writes it and
 * `gateMode` reads it back, so no second copy can disagree. `startSignInGate` connects the clicks
 * and the call for a sign-in; after that, the actions drive the gate through `showAuth`,
 * `hideAuth`, `setStatus` and `setAuthMode`. Captcha and SMS progress belongs to
 * `registrationProof`, which reports through the same status line.
 */
import { whenSignInIsNeeded } from "../client/session";
import { byId, fieldOf, isShown, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { unmarkField } from "../shell/field-fault";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";
import { type LegalText, legalSections, legalTexts } from "./agreements";
import { operatorNote, readOperator } from "./operator";
import { phoneProof } from "./phone-proof";

/* The gate covers the app while nobody is signed in. What its buttons send stands in `sign-in-actions.ts`. */

type Mode = "login" | "register";

export const gate = () => byId("kvlAuthGate");
export const gateForm = () => byId<HTMLFormElement>("kvlAuthForm");
export const gateField = (name: string) => fieldOf(gateForm(), name);
export const gateMode = () => gate().dataset.mode as Mode;

export const registrationProof = phoneProof({
  purpose: "register",
  field: gateField,
  // Passed as functions, so that this module looks up no element while it is being loaded.
  captchaButton: () => byId("kvlCaptchaRefresh"),
  smsButton: () => byId("kvlSmsSend"),
  tell: setStatus,
});

export function startSignInGate() {
  whenSignInIsNeeded(showAuth);
  drawsItself(gate(), () => draw(byId("kvlAuthOperator"), operatorNote()));
  drawsItself(byId("kvlAuthLegal"), drawLegal);
  onInside(gate(), "click", "[data-auth-mode]", ({ dataset }) => setAuthMode(dataset.authMode as Mode));
  onInside(gate(), "click", "[data-auth-legal]", ({ dataset }) => showAuthLegal(dataset.authLegal ?? ""));
  onInside(gate(), "click", "[data-auth-legal-close]", hideAuthLegal);
  // Whoever may already have an SMS code returns to registration. If the gate is still hidden
  // here, no captcha is loaded until `showAuth` opens it.
  setAuthMode(registrationProof.mayHaveSms() ? "register" : "login");
}

export function showAuth(message = "", kind?: "problem" | "news") {
  // A gate that is already open only gets the new message; it is not opened a second time.
  if (!isShown(gate())) {
    openLayer(gate());
    // Must follow `openLayer`, since the captcha is loaded only while the gate is shown.
    prepareRegistration();
  }
  void readOperator();
  setStatus(message, kind);
}

export function hideAuth() {
  closeLayer(gate());
}

export function setStatus(message: string, kind?: "problem" | "news") {
  // Removes the mark on a faulty field, so a caller that wants to mark one does it after setting
  // the status, as `submit` does for the password.
  unmarkField();
  writeStatus(byId("kvlAuthStatus"), message, kind);
}

export function writeStatus(line: HTMLElement, message: string, kind: "problem" | "news" = "problem") {
  line.textContent = message;
  line.classList.toggle("news", kind === "news");
}

export function setAuthMode(mode: Mode) {
  const registers = mode === "register";
  gate().dataset.mode = mode;
  for (const tab of gate().querySelectorAll<HTMLElement>("[data-auth-mode]")) {
    tab.classList.toggle("on", tab.dataset.authMode === mode);
    tab.setAttribute("aria-current", String(tab.dataset.authMode === mode));
  }
  for (const part of gate().querySelectorAll("[data-register-only]")) show(part, registers);
  for (const part of gate().querySelectorAll("[data-login-only]")) show(part, !registers);
  // Required only while registering: a hidden field that is required and empty would make the
  // browser refuse the login form.
  gateField("smsCode").required = registers;
  gateField("password").autocomplete = registers ? "new-password" : "current-password";
  (gate().querySelector(".kvl-auth-submit") as HTMLElement).textContent = registers ? "注册并登录" : "登录";
  // Clears the line, so a message meant to survive the switch is set after `setAuthMode`, as in
  // `leadToSignIn`.
  setStatus("");
  hideAuthLegal();
  prepareRegistration();
}

/** Registration begins with a picture, once the form is in view. Who has an SMS may need another one. */
function prepareRegistration() {
  const registers = gateMode() === "register";
  if (registers && isShown(gate()) && !registrationProof.hasCaptcha()) void registrationProof.loadCaptcha();
  // A code that may have arrived makes the picture optional, so the form can be sent without
  // solving another.
  gateField("captchaCode").required = registers && !registrationProof.mayHaveSms();
}

/**
 * Stays set after closing, so `drawLegal` can draw again when the page is redrawn. Before the
 * first opening it is undefined and nothing is drawn.
 */
let legalText: LegalText | undefined;

const drawLegal = () => legalText && draw(byId("kvlAuthLegalBody"), legalSections(legalText));

function showAuthLegal(key: string) {
  legalText = legalTexts[key];
  // An unknown key opens nothing.
  if (!legalText) return;
  byId("kvlAuthLegalTitle").textContent = legalText.title;
  drawLegal();
  void readOperator();
  openLayer(byId("kvlAuthLegal"));
  // With the focus on the text, the arrow keys scroll it.
  const body = byId("kvlAuthLegalBody");
  // The same element serves all the texts, and would otherwise keep the scroll position of the one
  // read before.
  body.scrollTop = 0;
  body.tabIndex = 0;
  body.focus();
}

function hideAuthLegal() {
  closeLayer(byId("kvlAuthLegal"));
}
