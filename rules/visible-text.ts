/**
 * Marks that turn the direction of writing, joiners, fillers and blanks that are no white space. Also what a
 * database cannot store: the NUL character, and half an emoji, as a field leaves it that cuts at its length.
 */
const invisible = /[\p{Default_Ignorable_Code_Point}\p{Cf}\p{Cc}\p{Surrogate}\u2800\ufffc\u{1d159}]/u.source;

const pictogram = /\p{Extended_Pictographic}\ufe0f?\p{Emoji_Modifier}?/u.source;
const flagOrKey = /🏴[\u{e0061}-\u{e007a}]{5}\u{e007f}|[#*\d]\ufe0f\u20e3/u.source;
const kept = `[\\t\\n\\r]|${flagOrKey}|${pictogram}(?:\\u200d${pictogram}){0,4}`;
const keptOrInvisible = new RegExp(`(${kept})|${invisible}`, "gu");

/** Such a text hides nothing, and is quickly told: pictures travel as megabytes of plain letters. */
export const isPlainAscii = (text: string) => !/[^ -~\r\n]/.test(text);

/** No language stacks more accents on a letter. Hundreds of them would paint over what stands above. */
const tooManyMarks = /(\p{Mark}{4})\p{Mark}+/gu;

/** Line breaks stay, and so does what holds an emoji together. */
export function withoutInvisible(text: string): string {
  return isPlainAscii(text) ? text : text.replace(keptOrInvisible, "$1").replace(tooManyMarks, "$1");
}

const unread = new RegExp(`[\\s\\p{Mark}]|${invisible}`, "gu");

/** For comparing: what a reader makes of a text, however its letters are spaced or dressed up. */
export function asRead(text: string): string {
  return text.normalize("NFKC").replace(unread, "").toLowerCase();
}
