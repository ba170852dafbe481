const confirmedAt = new WeakMap<HTMLElement, number>();

/** Asked before a decision that others will feel. A button that was confirmed a moment ago does not ask again. */
export function isMeant(button: HTMLElement): boolean {
  if (Date.now() - (confirmedAt.get(button) ?? 0) < 1000) return true;
  if (!confirm("该操作会写入真实后端并影响业务状态，确认继续吗？")) return false;
  confirmedAt.set(button, Date.now());
  return true;
}

/** "" when the question is cancelled */
export const answerTo = (question: string, proposed = "") => (prompt(question, proposed) ?? "").trim();
