/*
 * Shows administrators the appeals that wait for a decision and carries the decisions out. Each
 * kind of case supplies its own way to list and to decide; `kinds` joins them, and the two
 * handlers know no more of a kind than that. Listing merges what all kinds return, oldest first.
 * Deciding finds the kind by the case's type, refuses an administrator who would gain from the
 * outcome while a colleague could decide, and then hands over to the kind. Order disputes are
 * handled here in full, device appeals elsewhere.
 */
import { and, eq, ne } from "drizzle-orm";
import { type Appeal, ListAppeals, ReviewAppeal } from "../../contract/admin/queues";
import { payoutCents } from "../../rules/money";
import { conflict, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { cases, users } from "../database/schema";
import { createDownloadLinks, WORKDAY_HOURS } from "../files/downloads";
import { deviceAppeals } from "../growth/device-appeals";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, SignedInUser } from "../http/asked";
import { absoluteAddress } from "../http/picture-address";
import { read, transact } from "../http/transact";
import { latestSubmissions } from "../publisher/submission-reply";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import type { Case } from "../records/cases";
import { endDispute, lockDispute } from "../tasks/dispute-decisions";
import { acceptedBefore, readDisputes } from "../tasks/dispute-reply";
import { waitingIn } from "./waiting";

export const appealRoutes: Routes = async (app) => {
  answer(app, ListAppeals, read(listAppeals), administrator);
  answer(app, ReviewAppeal, transact(reviewAppeal), administrator);
};

/** A kind of case that comes before the platform as an appeal. */
interface AppealKind {
  /**
   * The key by which `reviewAppeal` finds the kind. A case whose type is not in `kinds` is
   * answered as not found.
   */
  type: typeof cases.$inferSelect.type;
  /** Those that wait for a decision */
  waiting: (db: Database, asked: Asked<typeof ListAppeals>) => Promise<Appeal[]>;
  /**
   * Gets only the request, so it has to lock the case and check its state itself: `reviewAppeal`
   * reads the case without a lock.
   */
  decide: (tx: Tx, asked: Asked<typeof ReviewAppeal>) => Promise<void>;
}

const kinds: AppealKind[] = [
  { type: "order_dispute", waiting: waitingDisputes, decide: decideDispute },
  deviceAppeals,
];

/**
 * Caps each reply, and also how many disputes are read in full before the kinds are merged.
 */
const MOST_SHOWN = 200;

async function listAppeals(db: Database, asked: Asked<typeof ListAppeals>) {
  const waiting = await Promise.all(kinds.map((kind) => kind.waiting(db, asked)));
  // The times are ISO strings in UTC, so their order as text is their order in time.
  const items = waiting.flat().sort((a, b) => a.createdAt.localeCompare(b.createdAt));
  // `waiting` is counted apart from the items, so the console can tell that more wait than the 200
  // it was sent.
  return { items: items.slice(0, MOST_SHOWN), waiting: await waitingIn.appeals(db) };
}

async function reviewAppeal(tx: Tx, asked: Asked<typeof ReviewAppeal>) {
  const [found] = await tx.select().from(cases).where(eq(cases.id, asked.params.id));
  const kind = kinds.find(({ type }) => type === found?.type);
  if (!found || !kind) throw notFound("申诉记录不存在");
  // Who gains depends on the decision, so a party to the case may still decide against themselves.
  // With no other active administrator they may decide either way, as otherwise the case could
  // never end.
  if (winnersOf(found, asked.body.decision).includes(asked.user.id) && (await hasColleague(tx, asked.user))) {
    throw conflict("你是本案当事人，请由其他管理员处理");
  }
  await kind.decide(tx, asked);
  return {};
}

/** Of a device case both its user and the inviter, who is its target. Refusing it gives nobody anything. */
function winnersOf({ type, userId, targetId }: Case, decision: "approve" | "reject") {
  if (type === "device") return decision === "approve" ? [userId, targetId] : [];
  // In a dispute the user of the case gains by approval and its target by refusal. If user 5
  // disputes with target 9, administrator 9 may approve but not reject.
  return [decision === "approve" ? userId : targetId];
}

async function hasColleague(tx: Tx, { id }: SignedInUser): Promise<boolean> {
  // A disabled administrator does not count as a colleague, since the case would then wait for
  // somebody who cannot act.
  const isActive = and(eq(users.role, "admin"), eq(users.status, "active"));
  return (await tx.$count(users, and(isActive, ne(users.id, id)))) > 0;
}

/** With all that is needed to decide: what was asked for, what was handed in, and what both have said. */
async function waitingDisputes(
  db: Database,
  { origin, settings }: Asked<typeof ListAppeals>,
): Promise<Appeal[]> {
  // Cut before submissions and links are looked up, so that this work is done for at most 200
  // disputes.
  const rows = (await readDisputes(db, eq(cases.status, "service_review"))).slice(-MOST_SHOWN);
  const orderIds = rows.map(({ application }) => application.id);
  const handedIn = await latestSubmissions(db, orderIds);
  const accepted = await acceptedBefore(db, orderIds);
  // The links for the proofs of all rows are prepared in one call, and `linkTo` then gives the one
  // for a file. They last for `WORKDAY_HOURS`, so that a list left open can still be worked from.
  const linkTo = await createDownloadLinks(
    db,
    [...handedIn.values()].flatMap(({ proofFiles }) => proofFiles),
    settings,
    WORKDAY_HOURS,
  );
  // Picks two fields by name, so whatever else the rows hold about a person stays out of the
  // reply.
  const who = ({ publicId, displayName }: (typeof rows)[number]["member"]) => ({ publicId, displayName });
  const picture = (address: string) => absoluteAddress(origin, address);
  return rows.map(({ dispute, application, task, member, publisher, statements }) => {
    // An order without a submission is shown with an empty one instead of failing the whole list.
    const { note = "", stepValues = [], proofFiles = [] } = handedIn.get(application.id) ?? {};
    return {
      id: dispute.id,
      kind: "order",
      reason: dispute.reason,
      createdAt: dispute.createdAt.toISOString(),
      member: who(member),
      orderNo: application.orderNo,
      rewardCents: payoutCents(application.unitRewardMicros, application.payoutBps),
      paysWhenAccepted: accepted.has(application.id),
      taskTitle: task.title,
      publisher: who(publisher),
      description: application.taskSnapshot.description,
      stepDetails: application.taskSnapshot.stepDetails.map((step) => ({
        ...step,
        asset: picture(step.asset),
      })),
      submission: { note, stepValues, proofs: proofFiles.map((fileId) => origin + linkTo(fileId)) },
      rejectionReason: application.rejectionReason,
      rejectionEvidence: application.rejectionEvidence.map(picture),
      evidence: dispute.evidence.map(picture),
      arguments: statements.map(({ side, turn, text, evidence, createdAt }) => ({
        side,
        turnNumber: turn,
        statement: text,
        evidence: evidence.map(picture),
        createdAt: createdAt.toISOString(),
      })),
    };
  });
}

/**
 * Locks the dispute first and judges its state afterwards, so two administrators cannot both end
 * it.
 */
async function decideDispute(tx: Tx, { user, params, body }: Asked<typeof ReviewAppeal>) {
  const { decision, resolution } = body;
  const locked = await lockDispute(tx, params.id);
  const { dispute } = locked;
  // The console repeats a decision whose reply was lost.
  if (dispute.decidedAt && dispute.detail.decision === decision && dispute.resolution === resolution) return;
  if (dispute.status !== "service_review") {
    throw await alreadyDecided(tx, "order_dispute", dispute.id, "该申诉已结束或尚未进入平台复核");
  }
  const { id } = locked.application;
  // An approval pays only if the order had been accepted before; any other approval just grants
  // the appeal. A rejection never looks this up.
  const isPaid = decision === "approve" && (await acceptedBefore(tx, [id])).has(id);
  const accepted = isPaid ? "win" : "accept_appeal";
  // `isPaid` is kept in the detail beside the decision, as an approval alone does not tell whether
  // money moved. The resolution shown to the parties says so as well, ahead of the administrator's
  // words.
  await endDispute(tx, locked, decision === "approve" ? accepted : "refuse_appeal", {
    status: "resolved",
    resolution: isPaid ? `申诉再次成立，这笔订单已审核通过并付款。\n平台意见：${resolution}` : resolution,
    detail: { decision, isPaid },
    actorId: user.id,
  });
  await recordDecision(tx, user.id, {
    entityType: "order_dispute",
    entityId: dispute.id,
    decision,
    from: dispute.status,
    to: "resolved",
    reason: resolution,
    detail: { taskId: locked.task.id, applicationId: locked.application.id },
  });
}
