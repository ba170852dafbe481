import { chinaDay } from "./china-time";

const LEAST_AGE = 18;

export const TOO_YOUNG = `注册须年满${LEAST_AGE}周岁；此身份证号未满${LEAST_AGE}周岁，如填错请更正`;

/** By the birth date in the identity number. Whether there is such a date is for others to find out. */
export function isOldEnough(idNumber: string, now: Date): boolean {
  const today = Number(chinaDay(now).replace(/-/g, ""));
  return today - Number(idNumber.slice(6, 14)) >= LEAST_AGE * 10_000;
}
