/*
 * Lets administrators list content items, look through an item's past versions, create items and
 * save changes. Rows are read and returned through one set of columns, so the status computed in
 * SQL comes with them. A write checks the slug, has columnsOf work out the columns, writes the
 * item and ends in keepVersion, which stores a full snapshot and an audit entry. A save also locks
 * the item and compares the version the administrator saw before it touches anything.
 */
import { and, asc, desc, eq, getTableColumns, or, sql } from "drizzle-orm";
import {
  type AdminContent,
  type ContentBody,
  CreateContent,
  ListContentVersions,
  ListLibrary,
  SaveContent,
} from "../../../contract/admin/content";
import type { Id } from "../../../contract/common";
import { clock } from "../../base/clock";
import { conflict, notFound, Refusal } from "../../base/refusal";
import { isWaiting } from "../../content/published-texts";
import { type Database, only, type Tx } from "../../database/connection";
import { contentItems, users, versions } from "../../database/schema";
import { contains } from "../../database/search";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read, transact } from "../../http/transact";
import { whoColumns } from "../../records/users";
import { equalIfGiven, instantOf, onePage } from "../list-parts";
import { addVersion, timesOf } from "./versions";

/**
 * The two writes run in a transaction, so an item, its version and the audit entry stand or fall
 * together.
 */
export const contentEditingRoutes: Routes = async (app) => {
  answer(app, ListLibrary, read(listLibrary), administrator);
  answer(app, ListContentVersions, read(listVersions), administrator);
  answer(app, CreateContent, transact(createContent), administrator);
  answer(app, SaveContent, transact(saveContent), administrator);
};

/** The publish form links to it. */
const PUBLISHING_RULE = "publish-rule";

/**
 * The order of the cases matters: columnsOf leaves published true on an item scheduled for later,
 * so waiting has to be tested before published. Of the unpublished items, one with a publishedAt
 * has been public before, and one without is still a draft.
 */
const statusNow = () => sql<AdminContent["status"]>`CASE WHEN ${isWaiting()} THEN 'scheduled'
  WHEN ${contentItems.published} THEN 'published'
  WHEN ${contentItems.publishedAt} IS NULL THEN 'draft' ELSE 'unpublished' END`;

/**
 * Used for selects and for the returning clause of writes alike, so a row just written has the
 * same shape and computed status as one read.
 */
const itemColumns = () => ({ ...getTableColumns(contentItems), status: statusNow() });
const selectItems = (db: Database | Tx) => db.select(itemColumns()).from(contentItems);

type Item = Awaited<ReturnType<typeof selectItems>>[number];

/**
 * Besides being the answer to the client, this is the snapshot stored in versions, and
 * listVersions hands stored snapshots back under the same type. A changed field here therefore
 * meets older snapshots that lack the change.
 */
function adminContent(item: Item): AdminContent {
  const { id, type, audience, slug, title, summary, content, sortOrder, published, version, status } = item;
  const state = { published, scheduledPublishAt: item.scheduledAt?.toISOString() ?? null, version, status };
  return { id, type, audience, slug, title, summary, content, sortOrder, ...state };
}

async function listLibrary(db: Database, { query }: Asked<typeof ListLibrary>) {
  const { q, type, audience, status } = query;
  const { title, summary, slug } = contentItems;
  // Undefined conditions are dropped by and(), so a search without a text is not narrowed by it.
  const wanted = and(
    q ? or(...[title, summary, slug].map((text) => contains(text, q))) : undefined,
    equalIfGiven(contentItems.type, type),
    equalIfGiven(contentItems.audience, audience),
    equalIfGiven(statusNow(), status),
  );
  // The id breaks ties between equal sortOrder values; without it, pages could repeat or skip
  // items.
  const ordered = selectItems(db).where(wanted).orderBy(asc(contentItems.sortOrder), desc(contentItems.id));
  const [items, total] = await Promise.all([
    onePage(ordered.$dynamic(), query),
    db.$count(contentItems, wanted),
  ]);
  return { items: items.map(adminContent), total };
}

async function listVersions(db: Database, { params: { id } }: Asked<typeof ListContentVersions>) {
  // Read first so that an unknown id is answered with not found, not an empty history; the item
  // also serves as the fallback below.
  const [item] = await selectItems(db).where(eq(contentItems.id, id));
  if (!item) throw notFound();
  const stored = await db
    .select({
      version: versions.version,
      actor: whoColumns,
      createdAt: versions.createdAt,
      data: versions.data,
    })
    .from(versions)
    .leftJoin(users, eq(users.id, versions.actorId))
    .where(and(eq(versions.type, "content"), eq(versions.key, item.id)))
    .orderBy(desc(versions.version))
    .limit(100);
  // With nothing stored, the item as it stands is shown as its one version, with no actor.
  const rows = stored.length > 0 ? stored : [{ ...ownVersion(item), actor: null }];
  return {
    items: rows.map(({ version, actor, createdAt, data }) => ({
      version,
      actor,
      createdAt: createdAt.toISOString(),
      snapshot: data as AdminContent,
    })),
  };
}

/** The texts that a server is set up with have no stored version until they are changed. */
function ownVersion(item: Item) {
  const { id, version, updatedAt } = item;
  return { type: "content", key: id, version, data: adminContent(item), createdAt: updatedAt };
}

async function createContent(tx: Tx, { user, body }: Asked<typeof CreateContent>) {
  // Asked before the insert, so that a taken slug gets its own refusal.
  await checkSlugIsFree(tx, body.slug);
  // The type is set here alone: columnsOf leaves it out, so a save cannot change it.
  const values = { ...columnsOf(body, null), type: body.type };
  const item = await only(tx.insert(contentItems).values(values).returning(itemColumns()));
  return keepVersion(tx, user.id, null, item);
}

async function saveContent(tx: Tx, { user, params, body }: Asked<typeof SaveContent>) {
  const isIt = eq(contentItems.id, params.id);
  // The lock makes a second save of the same item wait for the first. Without it, two saves that
  // both expect version 4 could both pass the version check.
  const [old] = await selectItems(tx).where(isIt).for("no key update");
  if (!old) throw notFound();
  if (old.version !== body.expectedVersion) {
    throw new Refusal("CONTENT_VERSION_CONFLICT", "内容已被其他管理员更新，请核对最新版本后重新保存");
  }
  // This one item must keep its slug and stay published; its other fields may be changed.
  if (old.slug === PUBLISHING_RULE && (body.slug !== old.slug || !body.published)) {
    throw conflict("发布任务页面引用了这条规则，不能下架或修改唯一标识");
  }
  // An unchanged slug is not checked, because the count would find the item itself.
  if (body.slug !== old.slug) await checkSlugIsFree(tx, body.slug);
  // Keeps the old state of an item that has no stored version yet, which the update would
  // otherwise lose. Where that version is stored already, the insert does nothing.
  await tx.insert(versions).values(ownVersion(old)).onConflictDoNothing();
  const values = { ...columnsOf(body, old), version: old.version + 1, updatedAt: clock.now() };
  const item = await only(tx.update(contentItems).set(values).where(isIt).returning(itemColumns()));
  return keepVersion(tx, user.id, old, item);
}

async function checkSlugIsFree(tx: Tx, slug: string) {
  if (await tx.$count(contentItems, eq(contentItems.slug, slug))) {
    throw new Refusal("CONTENT_SLUG_IN_USE", "唯一标识已被使用");
  }
}

function columnsOf(body: ContentBody, old: Item | null) {
  const { audience, slug, title, summary, content, sortOrder, published, scheduledPublishAt } = body;
  const now = clock.now();
  const scheduledAt = scheduledPublishAt ? instantOf(scheduledPublishAt) : null;
  // A scheduled time that is already past does not wait: the item is public at once.
  const waits = published && scheduledAt !== null && scheduledAt > now;
  // Keeps the time the item first became public under its last schedule. A draft saved at 10:00
  // for 12:00 has no publishedAt; saved again at 13:00 its status is published, so publishedAt
  // becomes 12:00, not 13:00.
  const publicSince = old?.status === "published" ? (old.scheduledAt ?? old.publishedAt) : old?.publishedAt;
  return {
    ...{ audience, slug, title, summary, content, sortOrder, published, scheduledAt },
    publishedAt: publicSince ?? (published && !waits ? now : null),
    inForce: waits && old ? versionInForce(old) : null,
  };
}

/**
 * A waiting item that is saved again hands on what it already held. If version 3 is published and
 * versions 4 and 5 both wait, inForce holds version 3 after each save, not the text of 4, which
 * was not yet due.
 */
function versionInForce({ status, inForce, audience, title, summary, content, published, version }: Item) {
  return status === "scheduled" ? inForce : { audience, title, summary, content, published, version };
}

async function keepVersion(tx: Tx, actorId: Id<"user">, old: Item | null, item: Item) {
  // The body, which may be long, stands in the versions only.
  const outline = (of: Item) => ({ ...adminContent(of), content: undefined });
  const change = { before: old && outline(old), after: outline(item) };
  // Called without a wished time, timesOf gives the version an effectiveAt equal to its createdAt;
  // the item's own schedule stands in the snapshot. Its createdAt replaces the one from
  // ownVersion, so it must be spread later.
  await addVersion(tx, { ...ownVersion(item), actorId, ...timesOf() }, change);
  return {};
}
