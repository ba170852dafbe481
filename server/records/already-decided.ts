import { and, desc, eq } from "drizzle-orm";
import { chinaMinute } from "../../rules/china-time";
import { decisionTexts } from "../../rules/decisions";
import { conflict } from "../base/refusal";
import type { Tx } from "../database/connection";
import { audit, users } from "../database/schema";

/**
 * The refusal for an administrator who comes second: who decided what and when. Where none has decided, the
 * record was closed by somebody else, or does not wait yet.
 */
export async function alreadyDecided(
  tx: Tx,
  entityType: string,
  entityId: string,
  otherwise = "该记录已处理",
) {
  const last = await lastDecision(tx, entityType, entityId);
  if (!last) return conflict(otherwise);
  const { action, detail, at, by } = last;
  const what = decisionTexts[action.slice(`${entityType}-`.length)] ?? "处理";
  const reference = detail.providerReference ? `，流水号 ${detail.providerReference}` : "";
  return conflict(`已由${by}于 ${chinaMinute(at)} ${what}${reference}`);
}

export async function lastDecision(tx: Tx, entityType: string, entityId: string) {
  const [last] = await tx
    .select({
      action: audit.action,
      reason: audit.reason,
      detail: audit.detail,
      at: audit.createdAt,
      by: users.displayName,
    })
    .from(audit)
    .innerJoin(users, eq(users.id, audit.actorId))
    .where(
      and(eq(audit.entityType, entityType), eq(audit.entityId, entityId), eq(audit.source, "admin_action")),
    )
    .orderBy(desc(audit.id))
    .limit(1);
  return last;
}
