const confirmed = new WeakMap<HTMLElement, { question: string; at: number }>();

/**
 * Asked before a decision that others will feel. A button that was confirmed a moment ago does not ask again.
 * `about` says whom and what it concerns: another record may have moved under the finger.
 */
export function isMeant(button: HTMLElement, about: string[] = []): boolean {
  const question = withConcern("该操作会写入真实后端并影响业务状态，确认继续吗？", about);
  const last = confirmed.get(button);
  if (last?.question === question && Date.now() - last.at < 1000) return true;
  if (!confirm(question)) return false;
  confirmed.set(button, { question, at: Date.now() });
  return true;
}

/** "" when the question is cancelled */
export const answerTo = (question: string, proposed = "", about: string[] = []) =>
  (prompt(withConcern(question, about), proposed) ?? "").trim();

/** The question, and a line each for the person, the account and the amount */
export const withConcern = (question: string, about: string[]) =>
  about.length > 0 ? `${question}\n\n${about.join("\n")}` : question;
