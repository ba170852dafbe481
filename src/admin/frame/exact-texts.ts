import type { AdminUserRef, Period } from "../../../contract/admin/lists";
import { inThousands } from "../../../rules/money";
import { dotted } from "../../shell/dotted";

/** From the digits alone, so that no sum is too large to be exact. One that is not told is 0. */
function exactYuan(value: number | string, decimals: number): string {
  const text = String(value).trim();
  const digits = text
    .replace(/\D/g, "")
    .replace(/^0+/, "")
    .padStart(decimals + 1, "0");
  return inThousands(
    `${text.startsWith("-") ? "-" : ""}¥${digits.slice(0, -decimals)}.${digits.slice(-decimals)}`,
  );
}

export const exactCents = (cents: number | string) => exactYuan(cents, 2);
export const exactMicros = (micros: string) => exactYuan(micros, 6);

const partsOf = ({ displayName, publicId, phoneMasked }: AdminUserRef) => [
  displayName || "未命名",
  `ID ${publicId}`,
  ...(phoneMasked ? [phoneMasked] : []),
];

/** "陈予安 · ID 100286 · 138****0001" */
export const userText = (user: AdminUserRef) => partsOf(user).join(" · ");
/** The same where it may need a second line */
export const userLine = (user: AdminUserRef) => dotted(...partsOf(user));

/** "陈予安 (100286)" */
export const actorText = (actor: Pick<AdminUserRef, "displayName" | "publicId"> | null) =>
  actor ? `${actor.displayName} (${actor.publicId})` : "系统";

/** The days of a filter are those of China, wherever the device stands. */
export function periodOf({ from, to }: Period): Record<keyof Period, string | undefined> {
  const instant = (day: string | undefined, time: string) =>
    day && (new Date(`${day}T${time}+08:00`).toJSON() ?? day);
  return { from: instant(from, "00:00:00.000"), to: instant(to, "23:59:59.999") };
}

/** What a field for date and time holds: the device's, to the minute */
export function localMinute(iso: string | null | undefined): string {
  if (!iso) return "";
  const date = new Date(iso);
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

/** The instant in such a field. Untouched, that is the very one it was filled with, seconds and all. */
export function instantOf(minute: string, filledWith?: string | null): string {
  return filledWith && localMinute(filledWith) === minute ? filledWith : new Date(minute).toISOString();
}
