/** The number that people read to each other: the last 8 digits of the id, or one made from it. */
export function taskDisplayNo(id: string): string {
  const digits = id.replace(/\D/g, "");
  if (/^\d{7,8}$/.test(id)) return id;
  if (digits.length >= 6) return digits.slice(-8);
  let hash = 0;
  for (const character of id) hash = (hash * 31 + character.charCodeAt(0)) % 9_000_000;
  return String(1_000_000 + hash);
}
