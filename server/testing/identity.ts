/*
 * Supplies fresh identity data and the requests by which users verify themselves and an
 * administrator decides.
 */
import type { TestUser } from "./server";

let people = 0;
/**
 * Shares its counter with newAlipay, so numbers may skip but never repeat within a run of this
 * module.
 */
export const newIdNumber = () => `11010119900101${String(++people).padStart(4, "0")}`;
export const newAlipay = () => `Someone.${++people}@example.com`;

/**
 * The key stands after the values and stays the same by default; a separate attempt needs its own.
 */
export const verify = (user: TestUser, values: object = {}, idempotencyKey = "real-name-1") =>
  user.ask("POST", "/profile/real-name", {
    name: "张小明",
    idNumber: newIdNumber(),
    ...values,
    idempotencyKey,
  });

export const bindAlipay = (user: TestUser, account: string) =>
  user.ask("PUT", "/profile/bindings/alipay", { account });

/** How an administrator decides a real name or a payout account */
export const review = (
  administrator: TestUser,
  path: string,
  decision: "approve" | "reject",
  idempotencyKey = `${path}-${decision}`,
) => administrator.ask("POST", `/admin/${path}/review`, { decision, reason: "资料不符", idempotencyKey });
