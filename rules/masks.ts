/** "13812345678" → "138****5678"; of 6 characters or fewer the first stays. */
export function maskAccount(text: string): string {
  return text.length <= 6 ? `${text.slice(0, 1)}****` : `${text.slice(0, 3)}****${text.slice(-4)}`;
}

/** "张小明" → "张**" */
export function maskName(name: string): string {
  const [first = "", ...others] = name;
  return first + "*".repeat(others.length);
}
