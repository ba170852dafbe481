/*
 * Lets administrators warn, suspend, ban or restore users and adjust their reputation, and lists
 * what was done. The table of effects says what an action does to the account and how the user is
 * told. One transaction locks both people, checks them, updates the user, writes the audit entry,
 * ends sessions where needed and sends the notice. Lists are read back from those audit entries,
 * which are told from others by their source.
 */
import { and, desc, eq, inArray, type SQL, sql } from "drizzle-orm";
import { DisposeUser, type Disposition, ListDispositions } from "../../contract/admin/users";
import type { Body } from "../../contract/endpoint";
import { endSessions } from "../account/sessions";
import { WHILE_DISABLED } from "../account/sign-in";
import { conflict, invalid, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { audit, users } from "../database/schema";
import { readStanding } from "../growth/friend-facts";
import { standingChanged } from "../growth/standing";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { record } from "../records/audit";
import { systemSettings } from "../records/configuration";
import { notifyUser } from "../records/notices";
import type { SmsNews } from "../records/sms-news";
import { whoColumns } from "../records/users";
import { leaveTimeToAnswer } from "../tasks/deadlines";
import { pagingOf } from "./list-parts";

/** What administrators do to users. The audit is its only record. */
export const dispositionRoutes: Routes = async (app) => {
  answer(app, ListDispositions, read(listDispositions), administrator);
  answer(app, DisposeUser, transact(dispose), administrator);
};

const isDisposition = eq(audit.source, "user_violation");

export const aboutUser = (id: string) =>
  and(isDisposition, eq(audit.entityType, "user"), eq(audit.entityId, id));

async function listDispositions(db: Database, { query }: Asked<typeof ListDispositions>) {
  const wanted = query.userId ? aboutUser(query.userId) : isDisposition;
  return { items: await readDispositions(db, wanted, pagingOf(query).limit) };
}

export async function readDispositions(
  db: Database,
  wanted: SQL | undefined,
  limit: number,
): Promise<Disposition[]> {
  // The newest entries are picked before the join, so users are looked up for no more than limit
  // rows.
  const latest = db.select().from(audit).where(wanted).orderBy(desc(audit.id)).limit(limit).as("latest");
  // The audit holds the user's id as text, hence the cast. The order is given again because a join
  // does not keep that of the subquery.
  const rows = await db
    .select({
      id: latest.id,
      action: latest.action,
      reason: latest.reason,
      detail: latest.detail,
      at: latest.createdAt,
      user: whoColumns,
    })
    .from(latest)
    .innerJoin(users, eq(users.id, sql`${latest.entityId}::uuid`))
    .orderBy(desc(latest.id));
  // An entry carries scoreDelta only when the score was changed, so a missing one reads as 0.
  return rows.map(({ detail, at, ...row }) => ({
    ...row,
    scoreDelta: Number(detail.scoreDelta ?? 0),
    createdAt: at.toISOString(),
  }));
}

interface Effect {
  title: string;
  news: SmsNews;
  /**
   * Absent where the action leaves the state of the account alone, as a warning does.
   */
  status?: "active" | "disabled";
}

/**
 * Typed by the actions of the request, so a new action does not compile until its effect is given
 * here.
 */
const effects: Record<Body<typeof DisposeUser>["action"], Effect> = {
  warn: { title: "账号收到平台警告", news: "账号收到平台警告" },
  suspend: {
    title: "账号已被暂停使用",
    news: "账号已被暂停使用，余额保留，已提交的报名照常结算",
    status: "disabled",
  },
  ban: { title: "账号已被封禁", news: "账号已被封禁，余额保留，已提交的报名照常结算", status: "disabled" },
  restore: {
    title: "账号已恢复正常",
    news: "账号已恢复正常，如有被驳回的报名或申诉请尽快处理",
    status: "active",
  },
  score_adjust: { title: "信誉分已调整", news: "信誉分已调整" },
};

/** What becomes of his money and his tasks */
async function outcomeOf(tx: Tx, { status }: Effect): Promise<string> {
  // Chosen by status, not by action: suspension and ban share one text, and a warning or score
  // adjustment gets none.
  if (status === "active")
    return "停用期间暂停的任务，可由你在“管理悬赏”中重新开启。如有被驳回的报名或待答辩的申诉，请立即处理，以免逾期。";
  if (status !== "disabled") return "";
  const { supportLabel } = await systemSettings(tx);
  return `${WHILE_DISABLED}如有疑问请联系${supportLabel}。`;
}

async function dispose(tx: Tx, { user: actor, body }: Asked<typeof DisposeUser>) {
  const { userId, action, reason, scoreDelta = 0 } = body;
  // Both sides must agree: a warning with a value of 5 is refused, and so is an adjustment with 0
  // or no value.
  if ((action === "score_adjust") !== (scoreDelta !== 0))
    throw invalid("只有调整信誉分需要填写调整值，且不能为0");
  // His sign-ups are locked before any user.
  if (action === "restore") await leaveTimeToAnswer(tx, userId);
  // Both, in one order: of two administrators who shut each other out, one stays.
  const both = await tx
    .select()
    .from(users)
    .where(inArray(users.id, [userId, actor.id]))
    .orderBy(users.id)
    .for("no key update");
  // Taken from the locked rows, so the state checked from here on cannot change before the update.
  const user = both.find(({ id }) => id === userId);
  if (!user) throw notFound("用户不存在");
  if (user.id === actor.id) throw conflict("不能处置自己的账号");
  if (user.status === "deleted") throw conflict("该账号已注销");
  // The actor may have been shut out by a colleague while he waited for the lock, so his status is
  // checked again on the locked row.
  if (!both.some(({ id, status }) => id === actor.id && status === "active"))
    throw conflict("你的账号已被停用");

  // Without a status of its own, the action writes the user's present one back unchanged.
  const { title, news, status = user.status } = effects[action];
  if (action === "restore" && user.status === "active") throw conflict("该账号状态正常，无需恢复");
  // It would cover a colleague's ban, which then ends with the suspension.
  if (action === "suspend" && (await readStanding(tx, userId)) === "banned")
    throw conflict("该账号已被封禁，如需改为暂停，请先恢复");
  const before = { status: user.status, reputationAdjust: user.reputationAdjust };
  // Rounded to two decimals, as sums of fractions drift: 0.1 + 0.2 gives 0.30000000000000004 and
  // is stored as 0.3.
  const after = { status, reputationAdjust: Math.round((user.reputationAdjust + scoreDelta) * 100) / 100 };
  await tx.update(users).set(after).where(eq(users.id, userId));
  await record(tx, {
    source: "user_violation",
    action,
    entityType: "user",
    entityId: userId,
    actorId: actor.id,
    reason,
    detail: scoreDelta ? { scoreDelta } : {},
    before,
    after,
  });
  // Tests the resulting status, so it also holds for a warning to an account that is disabled
  // already.
  if (status === "disabled") await endSessions(tx, userId);
  // Asks the table instead, since the status variable is filled even when the action sets none.
  if (effects[action].status) await standingChanged(tx, userId);
  // The parts that do not apply are empty strings. A gain of 5 reads “信誉分已调整（+5），原因：…”, while a
  // ban has the outcome text before the reason. The text message gets the news, without the
  // reason.
  await notifyUser(tx, userId, {
    type: "security",
    severity: action === "restore" || scoreDelta > 0 ? "success" : "warning",
    title,
    body: `${title}${scoreDelta ? `（${scoreDelta > 0 ? "+" : ""}${scoreDelta}）` : ""}，${await outcomeOf(tx, effects[action])}原因：${reason}`,
    entityType: "user",
    entityId: userId,
    alsoBySms: news,
  });
  return {};
}
