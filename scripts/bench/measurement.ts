import type { Browser } from "@playwright/test";
import type { AuthSession } from "../../contract/account";
import type { Id } from "../../contract/common";
import { hashPassword } from "../../server/account/passwords";
import { openSession } from "../../server/account/sessions";
import { PASSWORD } from "../../server/starting-data/sample";
import type { Row } from "./rows";
import type { BenchServer } from "./server";

export interface Bench {
  server: BenchServer;
  browser: Browser;
  /** Judges and prints a row at once. */
  report: (row: Row) => void;
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

/** For a user beside those of the sample, whom `signIn` lets in. */
export async function newIdentity() {
  return { phone: "13700000001", passwordHash: await hashPassword(PASSWORD) };
}

/** A session of a user without a password: its token. */
export async function openSessionOf(
  userId: Id<"user">,
  { db, settings }: Pick<BenchServer, "db" | "settings">,
) {
  const from = { deviceId: null, networkAddress: "127.0.0.1", userAgent: "", settings };
  return (await db.transaction((tx) => openSession(tx, userId, from))).token;
}

export async function signIn({ address }: BenchServer, phone: string): Promise<AuthSession> {
  const reply = await fetch(`${address}/api/v1/auth/login`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ phone, password: PASSWORD }),
  });
  if (!reply.ok) throw new Error(await reply.text());
  return reply.json();
}
