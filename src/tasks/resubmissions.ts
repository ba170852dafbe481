import type { ServerApplication } from "../../contract/applications";
import { APPEAL_TIME_OVER, MOST_REJECTIONS } from "../../rules/applications";
import { countdownText } from "../common/time-text";

/** "复审（1/2）" names the second proof of a sign-up, "复审（2/2）" the third and last. */
export function reviewLabel(rejectionCount: number): string {
  const corrections = MOST_REJECTIONS - 1;
  return rejectionCount > 0 && rejectionCount <= corrections
    ? `复审（${rejectionCount}/${corrections}）`
    : "";
}

export function appealTimeText(appealDeadline: string, now: number): string {
  return Date.parse(appealDeadline) > now
    ? `申诉剩余 ${countdownText(appealDeadline, now)}`
    : APPEAL_TIME_OVER;
}

type Rejected = Pick<ServerApplication, "id" | "status" | "rejectionCount" | "locked">;

/** Sign-ups whose worker has begun to correct the proof, with the rejection that it answers. */
const revising = new Map<string, number>();

export function beginRevision({ id, rejectionCount }: Rejected) {
  revising.set(id, rejectionCount);
}

/** It stays begun through every synchronisation, until the proof is sent or the next rejection comes. */
export function isRevising({ id, status, rejectionCount, locked }: Rejected): boolean {
  return status === "member_rejected" && !locked && revising.get(id) === rejectionCount;
}
