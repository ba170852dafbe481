/**
 * An amount as people write and paste it, "¥ 1,000.50" or "１２。５", without what only adorns it. A comma that
 * does not group thousands is a decimal point: some keyboards have no other.
 */
export function plainAmount(text: string): string {
  return text
    .normalize("NFKC")
    .replace(/[\s¥元]/g, "")
    .replace(/^[1-9]\d{0,2}(,\d{3})+(?!\d)/, (grouped) => grouped.replace(/,/g, ""))
    .replace(/[,。]/, ".");
}

export interface TypedAmount {
  text: string;
  /** All that was typed, where the field shows less: in "12,5" the 5 is cents, in "12,500" it is not. */
  typed?: string;
  /** Something after the whole yuan was left out. */
  isPastYuan?: boolean;
}

/** What a field for whole yuan holds after an input; `inserted` is what that input has put in. */
export function wholeYuan(earlier: TypedAmount, value: string, inserted: string | null): TypedAmount {
  const isAppended = earlier.text !== "" && value === `${earlier.text}${inserted}`;
  const typed = isAppended ? `${earlier.typed ?? earlier.text}${inserted}` : value;
  const [, yuan = "", rest = ""] = /^(\d*)(.*)/.exec(plainAmount(typed)) ?? [];
  // An empty field would leave nothing to delete for a new beginning.
  const text = yuan || (rest.startsWith(".") ? "0" : "");
  return { text, typed, isPastYuan: text !== "" && rest !== "" };
}

/**
 * A browser's number field drops a comma and keeps the digits after it, which makes 2 of "0,2". And it counts up and
 * down with the wheel of whoever only wants to read on.
 */
export function followNumberFields() {
  const letGo = () => {
    const field = document.activeElement;
    if (field instanceof HTMLInputElement && field.type === "number") field.blur();
  };
  document.addEventListener("wheel", letGo, { capture: true, passive: true });
  /** The field whose decimal point was typed as a comma */
  let withComma: HTMLInputElement | undefined;
  document.addEventListener("beforeinput", (event) => {
    const { target, data, cancelable } = event;
    const isNumberField = target instanceof HTMLInputElement && target.type === "number";
    if (data?.includes(".")) withComma = undefined;
    if (!isNumberField || !cancelable || !data || !/[,，。]/.test(data)) return;
    event.preventDefault();
    // Such a field tells no script where its caret is.
    document.execCommand("insertText", false, plainAmount(data));
    withComma = /[,，]$/.test(data) ? target : undefined;
  });
  // Only the third digit after it shows that the comma groups thousands.
  const regroup = ({ target }: Event) => {
    if (!withComma || target !== withComma || !/^-?[1-9]\d*\.\d{3}$/.test(withComma.value)) return;
    withComma.value = withComma.value.replace(".", "");
  };
  document.addEventListener("input", regroup, { capture: true });
}

/** Of "+86 139 0000 5678" the number alone. A code from an SMS may begin with 861 too, but is shorter. */
export function phoneDigits(text: string): string {
  const digits = text.replace(/\D/g, "");
  return digits.length > 11 ? digits.replace(/^(00)?86(?=1)/, "") : digits;
}

/** `maxlength` would cut a number that is pasted with its country and spaces. */
export function followPhoneFields() {
  document.addEventListener("paste", (event) => {
    const { target, clipboardData } = event;
    if (!(target instanceof HTMLInputElement) || target.type !== "tel") return;
    const text = clipboardData?.getData("text") ?? "";
    // Copied contacts hold invisible format characters.
    if (!/^[\d\s+\p{Pd}\p{Ps}\p{Pe}\p{Cf}]+$/u.test(text)) return;
    event.preventDefault();
    document.execCommand("insertText", false, phoneDigits(text));
  });
}
