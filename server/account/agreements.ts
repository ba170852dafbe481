/*
 * Refuses agreement versions that were not published, and records which versions of the two texts
 * a user has accepted and from what source.
 */
import type { Id } from "../../contract/common";
import { arePublished } from "../../rules/agreements";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { agreements } from "../database/schema";

interface Versions {
  userAgreementVersion: string;
  privacyPolicyVersion: string;
}

export function checkVersions({ userAgreementVersion, privacyPolicyVersion }: Versions) {
  if (arePublished(userAgreementVersion, privacyPolicyVersion)) return;
  throw new Refusal("AGREEMENT_VERSION_INVALID", "协议版本不存在，请刷新后重试", { status: 400 });
}

/**
 * Does not check the versions itself, so checkVersions has to come first. Both rows go in with one
 * insert in the caller's transaction, and are undone with it.
 */
export async function recordAgreements(tx: Tx, userId: Id<"user">, accepted: Versions, source: string) {
  // One moment for both, or their order in the list would be chance.
  const both = { userId, source, createdAt: clock.now() };
  await tx.insert(agreements).values([
    { ...both, type: "user_agreement", version: accepted.userAgreementVersion },
    { ...both, type: "privacy_policy", version: accepted.privacyPolicyVersion },
  ]);
}
