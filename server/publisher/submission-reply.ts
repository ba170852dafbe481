/*
 * Turns rows of sign-ups into what their publisher gets to see. The general replies come first;
 * members and latest submissions are then fetched for the whole batch, one query for each kind,
 * and joined in memory.
 */
import { desc, inArray } from "drizzle-orm";
import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { Database, Tx } from "../database/connection";
import { type Application, submissions, users } from "../database/schema";
import { applicationReplies } from "../tasks/application-reply";

/** Sign-ups as the task's publisher sees them: with the member, and what was handed in last. */
export async function submissionReplies(
  db: Database | Tx,
  rows: Application[],
  origin: string,
): Promise<ServerApplication[]> {
  if (rows.length === 0) return [];
  const replies = await applicationReplies(db, rows, origin, "publisher");
  const members = await db
    .select({ id: users.id, publicId: users.publicId, name: users.displayName })
    .from(users)
    .where(
      inArray(
        users.id,
        rows.map(({ memberId }) => memberId),
      ),
    );
  const memberById = new Map(members.map((member) => [member.id, member]));
  const handedIn = await latestSubmissions(
    db,
    rows.map(({ id }) => id),
  );
  // The member is found by position, so applicationReplies must give one reply per row in the same
  // order. Without a submission the payload is null and proofFiles is empty; a member not found
  // leaves empty texts.
  return replies.map((reply, index) => {
    const { memberId } = rows[index] as Application;
    const member = memberById.get(memberId);
    const latest = handedIn.get(reply.id);
    return {
      ...reply,
      memberId,
      memberPublicId: member?.publicId ?? "",
      memberName: member?.name ?? "",
      proofFiles: latest?.proofFiles.map((fileId) => ({ fileId })) ?? [],
      payload: latest ? { note: latest.note, stepValues: latest.stepValues, proofs: [] } : null,
    };
  });
}

/** What was handed in last, by sign-up. */
export async function latestSubmissions(db: Database | Tx, ids: Id<"application">[]) {
  // Keeps the first row per sign-up, which the descending revision makes the highest: of 1, 2 and
  // 3 it is 3. The sort must begin with the column of the distinct.
  const rows = await db
    .selectDistinctOn([submissions.applicationId])
    .from(submissions)
    .where(inArray(submissions.applicationId, ids))
    .orderBy(submissions.applicationId, desc(submissions.revision));
  return new Map(rows.map((row) => [row.applicationId, row]));
}
