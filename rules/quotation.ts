/** Brackets, corners of boxes and strokes that a reader takes for 「 or 」 */
const beginnings = /[「｢﹁⌜⌈⎡⎾⸢⸤┌┍┎┏╒╓╔╭]/g;
const endings = /[」｣﹂⌟⌋⎦⎭⏌⸣⸥┘┙┚┛╛╜╝╯亅⼅㇚]/g;

/**
 * What a user has written, as the platform repeats it: on one line and in quotation marks that it cannot close
 * itself. Else it would speak with the platform's voice. Say before it whose words they are.
 */
export function quoted(words: string): string {
  return `「${words.replace(/\s+/g, " ").replace(beginnings, "『").replace(endings, "』")}」`;
}
