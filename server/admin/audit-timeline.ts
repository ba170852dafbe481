/*
 * Reads the audit for administrators, as one filtered timeline and as lists of changes for other
 * pages. All reads go through `auditPage`, which joins the actor and fixes the order, newest
 * first. From there an entry takes one of two shapes: `timelineEntry` folds what it knows into
 * `detail`, while `readChanges` spreads the detail out beside the entry's own fields. Callers of
 * `readChanges` can build their condition with `changesOf`.
 */
import { and, desc, eq, inArray, ne, type SQL } from "drizzle-orm";
import { ListTimeline } from "../../contract/admin/system";
import type { Database } from "../database/connection";
import { audit, users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { isUser } from "../records/user-search";
import { whoColumns } from "../records/users";
import { equalIfGiven, onePage, type Paging, within } from "./list-parts";

export const timelineRoutes: Routes = async (app) => {
  answer(app, ListTimeline, read(listTimeline), administrator);
};

type Entry = typeof audit.$inferSelect;

async function listTimeline(db: Database, { query }: Asked<typeof ListTimeline>) {
  const { source, actorId, entityType, entityId } = query;
  // Filters that were not given are undefined, and `and` leaves those out. Asking for ticket
  // events as the source therefore gives an empty list, since the first condition still holds.
  const wanted = and(
    // What users do in their own tickets is told in the ticket.
    ne(audit.source, "ticket_event"),
    equalIfGiven(audit.source, source),
    actorId
      ? inArray(audit.actorId, db.select({ id: users.id }).from(users).where(isUser(users, actorId)))
      : undefined,
    equalIfGiven(audit.entityType, entityType),
    equalIfGiven(audit.entityId, entityId),
    within(audit.createdAt, query),
  );
  const [rows, total] = await Promise.all([auditPage(db, wanted, query), db.$count(audit, wanted)]);
  return { items: rows.map(({ entry, actor }) => timelineEntry(entry, actor)), total };
}

export async function latestEntries(db: Database, wanted: SQL | undefined, limit: number) {
  return (await auditPage(db, wanted, { limit })).map(({ entry, actor }) => timelineEntry(entry, actor));
}

function auditPage(db: Database, wanted: SQL | undefined, paging: Paging) {
  // A left join, so that entries without an actor are listed too. The id settles the order of
  // entries written at the same moment; without it such entries could repeat or go missing between
  // pages.
  const rows = db
    .select({ entry: audit, actor: whoColumns })
    .from(audit)
    .leftJoin(users, eq(users.id, audit.actorId))
    .where(wanted)
    .orderBy(desc(audit.createdAt), desc(audit.id));
  return onePage(rows.$dynamic(), paging);
}

/** `detail` gathers all that the entry knows: the console reads nothing else of it. */
function timelineEntry<Actor>(entry: Entry, actor: Actor) {
  const { action, source, entityType, entityId, reason, before, after } = entry;
  // Later spreads win. A status in the entry's own detail replaces the one taken from `after`, and
  // a reason there replaces the entry's; `before` and `after` come last and so cannot be replaced
  // by the detail.
  const detail = {
    operation: action,
    ...(entityType === "task" && { taskId: entityId }),
    ...(reason && { reason }),
    ...(after?.status !== undefined && { status: after.status }),
    ...entry.detail,
    ...(before && { before }),
    ...(after && { after }),
  };
  const createdAt = entry.createdAt.toISOString();
  // `type` is present for task operations alone; other entries lack the key.
  const type = source === "task_operation" ? { type: source } : {};
  return { action, source, ...type, entityType, entityId, actor, createdAt, detail };
}

/**
 * Without an entity id the condition covers all entities of the type.
 */
export const changesOf = (source: Entry["source"], entityType: string, entityId?: string) =>
  and(eq(audit.source, source), eq(audit.entityType, entityType), equalIfGiven(audit.entityId, entityId));

/** Changes that an administrator made, the latest first. `Detail` is what their writer put into them. */
export async function readChanges<Detail>(db: Database, wanted: SQL | undefined, paging: Paging) {
  const rows = await auditPage(db, wanted, paging);
  // The detail is spread over the entry, so a key of the same name in it wins, except for the
  // three set below it. An entry without an actor gets empty names, and one without `after` an
  // empty object, so readers need not test for null. `Detail` is a cast: nothing checks it here.
  return rows.map(({ entry, actor }) => ({
    ...entry,
    ...(entry.detail as Detail),
    actor: actor ?? { publicId: "", displayName: "" },
    after: entry.after ?? {},
    createdAt: entry.createdAt.toISOString(),
  }));
}
