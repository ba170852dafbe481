/*
 * Handles the publisher's side of a task before it runs: creating a draft, editing it, submitting
 * it for review against payment, and removing it. Each request works in one transaction, so a
 * refusal thrown at a late step also undoes the earlier ones. Those that change an existing task
 * lock its row first and then check, on the locked row, whether its state allows the step. Edits
 * and submissions also compare the version the publisher saw. Drafts may be incomplete; the full
 * rules apply on submission, to the stored row and not to the request.
 */
import { and, desc, eq, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { CreateTask, EditTask, RemoveTask, SubmitTask, type TaskBody } from "../../contract/publishing";
import { yuanText } from "../../rules/money";
import { excessFault, publishingFault } from "../../rules/publishing-checks";
import { slotsCharge, unitRewardCents } from "../../rules/task-charges";
import { allows } from "../../rules/task-states";
import { clock } from "../base/clock";
import { conflict, notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { type Task, tasks } from "../database/schema";
import { transactWithPictures } from "../files/pictures";
import { benefitsInForce } from "../holdings/benefits-in-force";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countRequest } from "../http/attempts";
import { largeInTurn } from "../http/large-bodies";
import { transact } from "../http/transact";
import { recordTaskOperation } from "../records/audit";
import { checkSwitch } from "../records/configuration";
import { notifyAdministrators, quoted } from "../records/notices";
import { findUser } from "../records/users";
import { changeTask, checkVersion, findOwnTask, lockAnyTask, lockOwnTask, ownedBy } from "../tasks/own-task";
import { ownTaskReply } from "../tasks/own-task-reply";
import { knownSpelling } from "../tasks/project-names";
import { payForTask } from "../tasks/task-funds";
import { newStepPictures, storedSteps } from "./step-pictures";
import { bodyOf, columnsOf, refuseFault } from "./task-body";

/** Room for the pictures of thirty steps */
const BODY_BYTES = 30_000_000;

export const publishingRoutes: Routes = async (app) => {
  // The same check is given to the hook that precedes parsing and to the wrapper around the
  // transaction. createDraft repeats it inside the transaction, where its answer counts.
  answer(app, CreateTask, transactWithPictures(mayPublish, newStepPictures, createDraft), {
    bodyLimit: BODY_BYTES,
    preParsing: [countRequest, largeInTurn(mayPublish)],
  });
  answer(app, EditTask, transactWithPictures(isOwn, newStepPictures, edit), {
    bodyLimit: BODY_BYTES,
    preParsing: [countRequest, largeInTurn(isOwn)],
  });
  answer(app, SubmitTask, transact(submitForReview));
  answer(app, RemoveTask, transact(remove));
};

/**
 * These two run on the plain database without locking the task. What they find may have changed by
 * the time the transaction starts, so createDraft and edit check again.
 */
const mayPublish = (db: Database, { user }: Asked<typeof CreateTask>) => checkRealName(db, user.id);
const isOwn = (db: Database, { user, params }: Asked<typeof EditTask>) => findOwnTask(db, params.id, user.id);

export async function createDraft(tx: Tx, asked: Asked<typeof CreateTask>, pictures: Id<"file">[] = []) {
  const { user, body, origin } = asked;
  await checkSwitch(tx, "taskPublishingEnabled");
  await checkRealName(tx, user.id);
  // The source is looked up just to make sure that it is this user's. The draft's fields come from
  // the request body.
  if (body.sourceTaskId) await findOwnTask(tx, body.sourceTaskId, user.id);
  // Room is made before the insert: at most 99 drafts stay, and the new one is the hundredth. If
  // the form is refused afterwards, the removal is undone with it.
  await makeRoom(tx, user.id);
  const columns = await draftColumns(tx, user.id, body, pictures);
  const draft = await only(
    tx
      .insert(tasks)
      .values({ ...columns, publisherId: user.id })
      .returning(),
  );
  await recordTaskOperation(tx, draft.id, "task-draft", draft.title, user.id);
  return { task: await ownTaskReply(tx, draft.id, origin) };
}

const MOST_DRAFTS = 100;

/** Every form that was left unfinished leaves a draft: the oldest goes by itself. */
async function makeRoom(tx: Tx, publisherId: Id<"user">) {
  // Used twice, to choose the surplus and again in the update itself.
  const isDraft = eq(tasks.status, "draft");
  // This query is not awaited but becomes part of the update. It skips the 99 newest drafts, so
  // with 100 drafts it yields the oldest one and with 99 or fewer none. Newest means the highest
  // id.
  const surplus = tx
    .select({ id: tasks.id })
    .from(tasks)
    .where(and(ownedBy(publisherId), isDraft))
    .orderBy(desc(tasks.id))
    .offset(MOST_DRAFTS - 1);
  // Asked again of the locked row: the draft may just have been submitted and paid for.
  await tx
    .update(tasks)
    .set({ removedAt: clock.now() })
    .where(and(inArray(tasks.id, surplus), isDraft));
}

async function edit(tx: Tx, asked: Asked<typeof EditTask>, pictures: Id<"file">[]) {
  const { user, params, body, origin } = asked;
  const task = await lockOwnTask(tx, params.id, user.id);
  if (!allows(task, "edit")) throw notChangeable(task);
  checkVersion(task, body.expectedVersion);
  // The sent fields are laid over the stored ones, so a field left out of the request keeps its
  // value. The merged form is checked as a whole.
  const columns = await draftColumns(tx, user.id, { ...bodyOf(task), ...body }, pictures);
  // An edit of version 1 records 2 as the version of its terms. Submission leaves termsVersion as
  // it is.
  await changeTask(tx, task, { ...columns, termsVersion: task.version + 1 });
  return { task: await ownTaskReply(tx, task.id, origin) };
}

async function draftColumns(tx: Tx, ownerId: Id<"user">, body: TaskBody, pictures: Id<"file">[]) {
  // Checked before the steps are stored, so a form with excessive values does no further work.
  // What is merely missing is let through, because a draft may be unfinished.
  refuseFault(excessFault(body));
  const bountyName = await knownSpelling(tx, body.bountyName);
  // The spread comes first, so that the known spelling and the stored steps replace what the
  // request contained.
  return columnsOf({
    ...body,
    bountyName,
    stepDetails: await storedSteps(tx, ownerId, body.stepDetails, pictures),
  });
}

export async function submitForReview(tx: Tx, { user, params, body, origin }: Asked<typeof SubmitTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // The state is checked before the version. A second tab is therefore told that the task is under
  // review and not that its version is old.
  if (!allows(task, "submit")) throw notChangeable(task);
  checkVersion(task, body.expectedVersion);
  await checkRealName(tx, user.id);
  // The request carries no form, so the stored task must be complete by itself.
  refuseFault(publishingFault(bodyOf(task)));

  // Read once and used for the fee, the priority and the copy kept on the task, so that the three
  // agree.
  const benefits = await benefitsInForce(tx, user.id);
  // Ten slots at 1.50 with a fee of 1500 basis points give 15.00 and 2.25, so 17.25 in all.
  const charge = slotsCharge(unitRewardCents(task), task.totalSlots, benefits.publisherServiceFeeBps);
  // The budget and fee of this round replace those of a rejected one, and the refunded sum starts
  // again at 0.
  const submitted = await changeTask(tx, task, {
    status: "platform_review",
    submittedAt: clock.now(),
    rewardBudgetCents: charge.rewardCents,
    serviceFeeCents: charge.feeCents,
    refundedCents: 0,
    feeBps: benefits.publisherServiceFeeBps,
    benefits,
    priority: benefits.priorityReview,
  });
  // Payment comes after the change, and a refusal here throws, which takes the task back to its
  // earlier state. The sum the publisher saw goes along, so a fee that has changed meanwhile is
  // not charged unnoticed.
  await payForTask(tx, user, submitted, {
    kind: "task_publish_payment",
    charge,
    expectedCents: body.expectedChargeCents,
    detail: { quantity: charge.quantity, unitRewardCents: unitRewardCents(task) },
  });
  const line = `${task.title} · 支付 ¥${yuanText(charge.totalCents)}`;
  await recordTaskOperation(tx, task.id, "task-submit", line, user.id);
  // Belongs to the same transaction, so administrators get no notice of a submission whose payment
  // failed.
  await askForReview(tx, task);
  return { task: await ownTaskReply(tx, task.id, origin) };
}

export function askForReview(tx: Tx, { id, title, bountyName }: Task) {
  return notifyAdministrators(tx, {
    type: "task_status",
    title: "任务待上架审核",
    body: `悬赏主提交的任务：${quoted(`${bountyName} · ${title}`)}`,
    entityType: "task",
    entityId: id,
  });
}

/** The row stays: the log, the ledger and sign-ups name it, and copies its pictures. */
async function remove(tx: Tx, { user, params }: Asked<typeof RemoveTask>) {
  // A task that is already removed must still be found here, so that a repeated deletion succeeds.
  // Ownership is therefore checked by hand, with the answer a missing task would get.
  const task = await lockAnyTask(tx, params.id);
  if (task.publisherId !== user.id) throw notFound("任务不存在");
  if (!allows(task, "remove")) throw conflict("只能删除草稿或已下架的任务记录");
  // A repetition keeps the time of the first removal.
  if (!task.removedAt) await tx.update(tasks).set({ removedAt: clock.now() }).where(eq(tasks.id, task.id));
  return {};
}

/**
 * Returns the refusal and does not throw it; the callers do.
 */
function notChangeable({ status }: Task) {
  if (status === "platform_review") return conflict("修改内容正在平台审核，请等待审核结果");
  return conflict("按平台规则，仅草稿或平台驳回的任务可以修改");
}

/**
 * Takes the database or a transaction, since it serves both the early check and the one that
 * counts. Any status but "verified" is refused.
 */
async function checkRealName(db: Database | Tx, userId: Id<"user">) {
  const { identityStatus } = await findUser(db, userId);
  if (identityStatus !== "verified") throw new Refusal("REAL_NAME_REQUIRED", "请先完成实名认证");
}
