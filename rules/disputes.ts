import type { DisputeStatus } from "../contract/disputes";
import { addHours, DEFENSE_HOURS } from "./deadlines";

export type Side = "member" | "publisher";

export const MOST_STATEMENTS = 2;
export const NO_STATEMENT_LEFT = `你的${MOST_STATEMENTS}次辩诉机会已经用完`;

/** While a dispute is in one of these, both sides may speak and a deadline runs. */
export const arguingStatuses: readonly string[] = ["awaiting_defense", "defending"] satisfies DisputeStatus[];

interface Running {
  status: DisputeStatus;
  deadline: Date;
}

/** `used` counts the statements of both sides, the new one included. */
export function disputeAfterStatement(
  dispute: Running,
  side: Side,
  used: Record<Side, number>,
  now: Date,
): Running {
  if (used.member >= MOST_STATEMENTS && used.publisher >= MOST_STATEMENTS) {
    return { ...dispute, status: "service_review" };
  }
  // Until the publisher has answered, the member's own words do not stop the clock.
  if (dispute.status === "awaiting_defense" && side === "member") return dispute;
  return { status: "defending", deadline: addHours(now, DEFENSE_HOURS) };
}
