/*
 * Answers the requests by which a member appeals against a rejection and both parties read, argue
 * and end the case. The writing handlers first lock the order or the case, then check what its
 * present state allows, write, and read the reply back inside the same transaction. Arguing and
 * ending also let a deadline that has run out take effect before anything else, so nobody acts on
 * a case that time has already settled. Appealing and arguing notify the other party.
 */
import { and, eq, isNull } from "drizzle-orm";
import { APPEAL_TOO_SHORT, LONGEST_APPEAL, SHORTEST_APPEAL } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { ArgueDispute, EndDispute, ListDisputes, OpenDispute, ReadDispute } from "../../contract/disputes";
import { APPEAL_TIME_OVER, standingAfter, TOO_EARLY_TO_APPEAL } from "../../rules/applications";
import { beijingTime } from "../../rules/china-time";
import { addHours, DEFENSE_HOURS } from "../../rules/deadlines";
import {
  arguingStatuses,
  disputeAfterStatement,
  MOST_STATEMENTS,
  NO_STATEMENT_LEFT,
} from "../../rules/disputes";
import { clock } from "../base/clock";
import { conflict, invalid, notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { applications, caseStatements, cases } from "../database/schema";
import { areSamePictures, keepPictures, picturesIn, transactWithPictures } from "../files/pictures";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { checkPayout } from "../ledger/bounty";
import { updateCase } from "../records/cases";
import { quoted } from "../records/notices";
import { deadlinesFirst } from "./deadlines";
import {
  endDispute,
  handToPlatform,
  lockDispute,
  notifyParty,
  passDeadline,
  sideOf,
} from "./dispute-decisions";
import { listDisputes } from "./dispute-list";
import { disputeReply, isParty, readDisputes, readStatements } from "./dispute-reply";
import { lockOrder } from "./locks";

/**
 * Routes that take pictures name three functions: a check of the caller, the pictures in the body,
 * and the handler, which receives their file ids.
 */
export const disputeRoutes: Routes = async (app) => {
  answer(app, OpenDispute, transactWithPictures(checkMember, evidenceIn, openDispute), deadlinesFirst);
  answer(app, ListDisputes, read(listDisputes), deadlinesFirst);
  answer(app, ReadDispute, read(readOne), deadlinesFirst);
  answer(app, ArgueDispute, transactWithPictures(checkParty, evidenceIn, argue), deadlinesFirst);
  answer(app, EndDispute, transact(end), deadlinesFirst);
};

/**
 * Runs on the database rather than in the handler's transaction, so `openDispute` checks the owner
 * again through `lockOrder`. A record of someone else gives the same answer as none.
 */
async function checkMember(db: Database, { user, params }: Asked<typeof OpenDispute>) {
  const isOwn = and(eq(applications.id, params.id), eq(applications.memberId, user.id));
  if ((await db.$count(applications, isOwn)) === 0) throw notFound("提交记录不存在");
}

async function checkParty(db: Database, { user, params }: Asked<typeof ArgueDispute>) {
  const isOwn = and(eq(cases.id, params.id), eq(cases.type, "order_dispute"), isParty(user.id));
  if ((await db.$count(cases, isOwn)) === 0) throw notFound("申诉记录不存在");
}

const ALREADY_APPEALED = "该任务的申诉已经提交过，这次填写的内容没有提交；可在“申诉维权”中补充说明";

const evidenceIn = ({ evidence }: { evidence: string[] }) => picturesIn(evidence);

/**
 * The order is locked before a running case is looked for. Of two appeals sent at once, the second
 * waits and then finds the case of the first, so an order has no two running cases.
 */
export async function openDispute(
  tx: Tx,
  { user, params, body, origin }: Asked<typeof OpenDispute>,
  pictures: Id<"file">[],
) {
  const now = clock.now();
  const { category } = body;
  // The reason must begin with its category and a full-width colon: for category "A", "A：  text "
  // gives "text". Without that beginning the words are empty and fail the length check below.
  const words = body.reason.startsWith(`${category}：`) ? body.reason.slice(category.length + 1).trim() : "";
  // Put together from the trimmed words, so a repeat that differs only in outer blanks equals the
  // stored reason.
  const reason = `${category}：${words}`;
  const { task, application } = await lockOrder(tx, params.id, user.id);
  const [running] = await tx
    .select()
    .from(cases)
    .where(
      and(eq(cases.applicationId, application.id), eq(cases.type, "order_dispute"), isNull(cases.decidedAt)),
    );
  if (running && running.reason !== reason) throw conflict(ALREADY_APPEALED);
  // Answered before `standingAfter` is asked, because the first request has already changed the
  // application's standing.
  if (running) return { dispute: await replyTo(tx, running.id, user.id, origin) };

  const next = standingAfter("appeal", application, now);
  if (!next) {
    const { status, locked } = application;
    // No step is allowed for two opposite reasons: the time to appeal is over, or it has not come
    // yet. A member's rejection counts as late only once it is locked.
    const isLate = status === "final_rejected" || (status === "member_rejected" && locked);
    throw conflict(isLate ? APPEAL_TIME_OVER : TOO_EARLY_TO_APPEAL);
  }
  if (words.length < SHORTEST_APPEAL) throw invalid(APPEAL_TOO_SHORT);
  if (words.length > LONGEST_APPEAL) throw invalid(`申诉理由最多填写${LONGEST_APPEAL}个字`);
  const deadline = addHours(now, DEFENSE_HOURS);
  // Builds the insert without sending it, though `keepPictures` already runs here. The row is
  // written when the query is awaited.
  const inserted = tx
    .insert(cases)
    .values({
      type: "order_dispute",
      status: "awaiting_defense",
      userId: user.id,
      taskId: task.id,
      applicationId: application.id,
      targetId: task.publisherId,
      category,
      reason,
      evidence: await keepPictures(tx, pictures),
      deadline,
    })
    .returning();
  const dispute = await only(inserted);
  // In the same transaction as the insert, so a case never exists without the matching standing of
  // its application.
  await tx.update(applications).set(next).where(eq(applications.id, application.id));
  const text = `任务${quoted(task.title)}的会员对驳回提出申诉，请在${beijingTime(deadline)} 前答辩，逾期将自动审核通过。`;
  await notifyParty(tx, dispute, task.publisherId, "收到订单申诉", text);
  return { dispute: await replyTo(tx, dispute.id, user.id, origin) };
}

async function readOne(db: Database, { user, params, origin }: Asked<typeof ReadDispute>) {
  return { dispute: await replyTo(db, params.id, user.id, origin) };
}

async function argue(
  tx: Tx,
  { user, params, body, origin }: Asked<typeof ArgueDispute>,
  pictures: Id<"file">[],
) {
  const now = clock.now();
  const locked = await lockDispute(tx, params.id, user.id);
  const dispute = await passDeadline(tx, locked);
  // A function, so that the case is read only when the reply is due, after the statement has been
  // written.
  const reply = async () => ({
    dispute: await replyTo(tx, dispute.id, user.id, origin),
    automaticallyResolved: dispute.status === "auto_resolved",
  });
  // Returns instead of throwing, so that the decision `passDeadline` has just written is kept.
  if (dispute.status === "auto_resolved") return reply();

  const side = sideOf(locked, user.id);
  const statements = await readStatements(tx, [dispute.id]);
  const own = statements.filter((statement) => statement.side === side);
  const last = own.at(-1);
  // Comes before the limit and the status check: a member or publisher whose last statement closed
  // the debate can send it again and still get a normal reply. It relies on `readStatements`
  // giving the statements in order.
  if (last?.text === body.statement && (await areSamePictures(tx, last.evidence, pictures))) return reply();
  if (own.length >= MOST_STATEMENTS) throw conflict(NO_STATEMENT_LEFT);
  if (!arguingStatuses.includes(dispute.status) || !dispute.deadline) throw conflict("该申诉已不能继续辩诉");
  // The lock on the case keeps two requests from taking the same turn.
  const turn = own.length + 1;
  await tx.insert(caseStatements).values({
    caseId: dispute.id,
    type: "argument",
    side,
    turn,
    text: body.statement,
    evidence: await keepPictures(tx, pictures),
  });
  // With three statements stored, one of them the member's, a new one by the member gives turn 2
  // and `used` of 2 and 2.
  const othersTurns = statements.length - own.length;
  const used =
    side === "member" ? { member: turn, publisher: othersTurns } : { member: othersTurns, publisher: turn };
  // The check above has ruled out other statuses, but `includes` does not narrow the type.
  const running = { status: dispute.status as "awaiting_defense" | "defending", deadline: dispute.deadline };
  const next = disputeAfterStatement(running, side, used, now);
  if (next.status === "service_review") await handToPlatform(tx, dispute);
  else await updateCase(tx, dispute, next);
  const other = side === "member" ? locked.task.publisherId : dispute.userId;
  // The notice goes to the other side, so it is their number of used turns that counts, not the
  // writer's.
  const outlook = outlookOf(next, othersTurns);
  await notifyParty(
    tx,
    dispute,
    other,
    "订单申诉有新的答辩",
    `任务${quoted(locked.task.title)}的对方提交了辩诉说明，${outlook}`,
  );
  return reply();
}

/** What the side that has just been answered can still do, and until when. */
function outlookOf(
  { status, deadline }: ReturnType<typeof disputeAfterStatement>,
  turnsUsed: number,
): string {
  const end = beijingTime(deadline);
  if (status === "service_review") return "案件已交由客服处理。";
  // The publisher has not answered yet, so silence still approves the order. Once he has, silence
  // only passes the case to the platform.
  if (status === "awaiting_defense") return `请在${end} 前答辩，逾期将自动审核通过。`;
  return turnsUsed < MOST_STATEMENTS
    ? `你可在${end} 前回应，逾期将交由客服处理。`
    : `案件最迟于${end} 交由客服处理。`;
}

async function end(tx: Tx, { user, params, body, origin, settings }: Asked<typeof EndDispute>) {
  const locked = await lockDispute(tx, params.id, user.id);
  const dispute = await passDeadline(tx, locked);
  // Also catches a case that `passDeadline` has decided a moment ago.
  if (dispute.decidedAt) throw conflict("该申诉已经结束");
  const { action } = body;
  const side = sideOf(locked, user.id);
  if (side !== (action === "publisher_approve" ? "publisher" : "member")) {
    throw new Refusal("FORBIDDEN", "没有权限进行此操作");
  }
  if (action === "publisher_approve") {
    // Only the publisher's consent pays the member, so only this branch checks the payout, and
    // does so before the case is ended.
    await checkPayout(tx, { user, settings }, [locked]);
    const resolution = "悬赏主同意申诉，这笔订单已审核通过";
    await endDispute(tx, locked, "win", { status: "resolved", resolution, actorId: user.id });
  } else {
    const resolution = "会员已放弃申诉，本次任务单已关闭";
    await endDispute(tx, locked, "abandon", { status: "closed", resolution, actorId: user.id });
  }
  return { dispute: await replyTo(tx, dispute.id, user.id, origin) };
}

/**
 * Given a transaction, it sees that transaction's own writes. The viewer must be a party; for
 * others the case does not exist.
 */
async function replyTo(db: Database | Tx, id: Id<"case">, viewerId: Id<"user">, origin: string) {
  const [row] = await readDisputes(db, and(eq(cases.id, id), isParty(viewerId)));
  if (!row) throw notFound("申诉记录不存在");
  return disputeReply(row, viewerId, origin);
}
