import { html, type Markup } from "../../common/markup";
import { whenConsoleCloses } from "./console";

/*
 * What is asked before a decision that others will feel. Each question begins with the words of the pressed button
 * and names whom and what it is about, as it stands on the card: another record may have moved under the finger.
 */

/** On a button or on what lies around it: whom and what its questions are about, a line each. */
export function about(...lines: (string | undefined)[]): Markup {
  const inOneLine = lines.flatMap((line) => line?.replace(/\s+/g, " ") || []);
  return html`data-about="${inOneLine.join("\n")}"`;
}

export function aboutOf(control: HTMLElement): string {
  const around = control.parentElement?.closest<HTMLElement>("[data-about]");
  return [around && aboutOf(around), control.dataset.about].filter(Boolean).join("\n");
}

const begunBy = (control: HTMLElement, question: string) =>
  `${(control.querySelector('[type="submit"]') ?? control).textContent}：${question}`;

const confirmed = new WeakMap<HTMLElement, { question: string; at: number }>();

/** A button that was confirmed a moment ago does not ask again. */
export function isMeant(control: HTMLElement, concern = aboutOf(control)): boolean {
  const question = withConcern(begunBy(control, "该操作会写入真实后端并影响业务状态，确认继续吗？"), concern);
  const last = confirmed.get(control);
  if (last?.question === question && Date.now() - last.at < 1000) return true;
  if (!confirm(question)) return false;
  confirmed.set(control, { question, at: Date.now() });
  return true;
}

/**
 * By what they are about, and by the whole question: the words of a rejection are none for an approval. They are offered
 * again until the decision has arrived, or a question is cancelled.
 */
const answers = new Map<string, Map<string, string>>();

export function startQuestions() {
  whenConsoleCloses(() => answers.clear());
}

/** "" when the question is cancelled */
export function answerTo(
  button: HTMLElement,
  question: string,
  proposed = "",
  concern = aboutOf(button),
): string {
  const key = keyOf(button, concern);
  const given = answers.get(key) ?? new Map<string, string>();
  const asked = withConcern(begunBy(button, question), concern);
  const answer = (prompt(asked, given.get(asked) ?? proposed) ?? "").trim();
  if (answer) answers.set(key, given.set(asked, answer));
  else answers.delete(key);
  return answer;
}

export const forgetAnswers = (button: HTMLElement, concern = aboutOf(button)) =>
  answers.delete(keyOf(button, concern));

/** Of two cases, a server may tell the same: the reference of one payment is none for the next. */
const keyOf = (button: HTMLElement, concern: string) =>
  `${button.closest<HTMLElement>("[data-case]")?.dataset.case} ${concern}`;

/** The question, and a line for each thing that it is about */
export function withConcern(question: string, ...lines: (string | false | undefined)[]): string {
  const concern = lines.filter(Boolean).join("\n");
  return concern ? `${question}\n\n${concern}` : question;
}
