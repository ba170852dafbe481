import type { ServerApplication } from "../../contract/applications";

/** "复审（1/2）" names the second proof of a sign-up, "复审（2/2）" the third and last. */
export function reviewLabel(rejectionCount: number): string {
  return rejectionCount === 1 || rejectionCount === 2 ? `复审（${rejectionCount}/2）` : "";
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
