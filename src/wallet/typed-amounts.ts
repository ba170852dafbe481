/** An amount as people write and paste it, "¥ 1,000.50" or "１２。５", without what only adorns it. */
export function plainAmount(text: string): string {
  return text
    .normalize("NFKC")
    .replace(/[\s¥元]/g, "")
    .replace(/,(?=\d{3}|$)/g, "")
    .replace("。", ".");
}

export interface TypedAmount {
  text: string;
  /** A decimal point was dropped: what is typed next are cents, not more yuan. */
  isPastYuan?: boolean;
}

/** What a field for whole yuan holds after an input; `inserted` is what that input has put in. */
export function wholeYuan(earlier: TypedAmount, value: string, inserted: string | null): TypedAmount {
  if (earlier.isPastYuan && value === `${earlier.text}${inserted}`) return earlier;
  const [, yuan = "", rest = ""] = /^(\d*)(.*)/.exec(plainAmount(value)) ?? [];
  // An empty field would leave nothing to delete for a new beginning.
  const text = yuan || (rest.startsWith(".") ? "0" : "");
  return { text, isPastYuan: text !== "" && rest !== "" };
}
