/*
 * Serves the feed of posts and single posts, and takes likes. Every read of a post starts from
 * selectPosts and filters with isPublished, which relies on the users join made there; the list
 * adds a join with tasks to drop recommendations that have ended. postReplies then turns the rows
 * into replies with counts of likes and comments. Other routes use checkPost and isShownComment to
 * keep to the same rules of visibility.
 */
import { and, count, desc, eq, inArray, isNotNull, isNull, lte, ne, or, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type DiscoverPost, LikePost, ListPosts, ReadPost, UnlikePost } from "../../contract/discover";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { discoverPosts, marks, messages, tasks, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read, transact } from "../http/transact";
import { mark, unmark } from "../records/marks";
import { userReference, userReferenceColumns } from "../records/users";
import { isOnOffer } from "../tasks/on-offer";
import { selectTasks, viewedTasks } from "../tasks/viewed-tasks";

export const postRoutes: Routes = async (app) => {
  answer(app, ListPosts, read(listPosts));
  answer(app, ReadPost, read(readPost));
  answer(app, LikePost, transact(like));
  answer(app, UnlikePost, transact(unlike));
};

/** What a card shows of a text. The whole text comes with the single post. */
const EXCERPT_LENGTH = 200;

type Payload = NonNullable<DiscoverPost["payload"]>;

/**
 * A content of 20,000 characters becomes its first 200 and "…", while one of exactly 200 stays
 * whole. A null content stays null, since the comparison is then not true and ELSE applies. The
 * payload loses its top-level keys article and intro and keeps the others.
 */
const excerpt = {
  content: sql<string>`CASE WHEN length(${discoverPosts.content}) > ${EXCERPT_LENGTH}
    THEN left(${discoverPosts.content}, ${EXCERPT_LENGTH}) || '…' ELSE ${discoverPosts.content} END`,
  payload: sql<Payload>`${discoverPosts.payload} - '{article,intro}'::text[]`,
};
/**
 * Typed as the excerpt, so that selectPosts takes either and the rows have the same shape.
 */
const wholeText: typeof excerpt = {
  content: sql`${discoverPosts.content}`,
  payload: sql`${discoverPosts.payload}`,
};

async function listPosts(db: Database, { user, query, origin }: Asked<typeof ListPosts>) {
  // The platform's recommendations end with their tasks.
  const isOfUse = or(
    ne(discoverPosts.type, "task"),
    isNotNull(discoverPosts.authorId),
    isOnOffer(clock.now()),
  );
  // The tasks are joined because isOnOffer reads their columns. It has to be a left join, or posts
  // without a task would vanish from the feed.
  const rows = await selectPosts(db, excerpt)
    .leftJoin(tasks, eq(tasks.id, discoverPosts.taskId))
    .where(and(isPublished(), isOfUse))
    .orderBy(desc(discoverPosts.publishedAt), desc(discoverPosts.id))
    .limit(limitOf(query));
  // Only posts without an author bring their task along. Their type is not looked at, so an
  // article may link a task that has ended; that is why the offer is checked once more below.
  const linked = rows.flatMap(({ author, taskId }) => (taskId && !author ? [taskId] : []));
  const recommended =
    linked.length > 0
      ? await selectTasks(db).where(and(inArray(tasks.id, linked), isOnOffer(clock.now())))
      : [];
  return {
    items: await postReplies(db, rows, user.id, origin),
    tasks: await viewedTasks(db, recommended, user, origin),
  };
}

async function readPost(db: Database, { user, params, origin }: Asked<typeof ReadPost>) {
  // An id matches one row at most. With none, postReplies returns an empty list and post is
  // undefined.
  const rows = await selectPosts(db, wholeText).where(and(eq(discoverPosts.id, params.id), isPublished()));
  const [post] = await postReplies(db, rows, user.id, origin);
  if (!post) throw postGone();
  return { post, relatedTasks: await viewedTasks(db, await relatedTasks(db, post), user, origin) };
}

const RELATED_TASKS = 4;

/** On offer: the task that the post links, then its author's, then the newest. */
async function relatedTasks(db: Database, { taskId, author }: DiscoverPost) {
  // Each source may give a full four, so that any one of them can fill the list when the others
  // are empty.
  const newest = (among: SQL) =>
    selectTasks(db)
      .where(and(among, isOnOffer(clock.now())))
      .orderBy(desc(tasks.id))
      .limit(RELATED_TASKS);
  // The order of this array is the order of preference, whichever query finishes first.
  const found = await Promise.all([
    taskId ? newest(eq(tasks.id, taskId)) : [],
    author ? newest(eq(tasks.publisherId, author.id)) : [],
    newest(sql`true`),
  ]);
  // A Map keeps a key where it was first set, so duplicates fall to their best place. With task 7
  // linked, 9 and 7 by the author, and 9, 8, 7, 6 the newest, the result is 7, 9, 8, 6.
  return [...new Map(found.flat().map((task) => [task.id, task])).values()].slice(0, RELATED_TASKS);
}

async function like(tx: Tx, { user, params }: Asked<typeof LikePost>) {
  await checkPost(tx, params.id);
  await mark(tx, user.id, "like", params.id);
  return {};
}

/**
 * The post is not checked here, so a like can be withdrawn after the post has left the feed.
 */
async function unlike(tx: Tx, { user, params }: Asked<typeof UnlikePost>) {
  await unmark(tx, user.id, "like", params.id);
  return {};
}

/** Refuses when the post is not, or no longer, in the feed. */
export async function checkPost(db: Database | Tx, id: Id<"post">) {
  const [post] = await selectPosts(db, excerpt).where(and(eq(discoverPosts.id, id), isPublished()));
  if (!post) throw postGone();
}

const postGone = () => notFound("文章已更新，请返回发现页重试");

/**
 * The left join keeps posts without an author; their author is null. Callers add the filter
 * themselves.
 */
function selectPosts(db: Database | Tx, text: typeof excerpt) {
  return db
    .select({
      id: discoverPosts.id,
      type: discoverPosts.type,
      taskId: discoverPosts.taskId,
      title: discoverPosts.title,
      publishedAt: discoverPosts.publishedAt,
      author: userReferenceColumns,
      ...text,
    })
    .from(discoverPosts)
    .leftJoin(users, eq(users.id, discoverPosts.authorId));
}

/** The app marks every author as verified, so posts of others stay out. */
function isPublished() {
  // Without the isNull branch the platform's own posts would be lost, as they have no users row to
  // compare. A post dated in the future appears once the clock reaches its time.
  return and(
    lte(discoverPosts.publishedAt, clock.now()),
    or(isNull(discoverPosts.authorId), and(eq(users.identityStatus, "verified"), eq(users.status, "active"))),
  );
}

/** Of a message joined with its author: what a banned user has written is hidden, and comes back with him. */
export const isShownComment = and(isNull(messages.removedAt), eq(users.status, "active"));

type PostRow = Awaited<ReturnType<typeof selectPosts>>[number];

/** Two queries for the counts, however many posts there are. */
async function postReplies(
  db: Database,
  rows: PostRow[],
  userId: Id<"user">,
  origin: string,
): Promise<DiscoverPost[]> {
  if (rows.length === 0) return [];
  const ids = rows.map(({ id }) => id);
  // Likes and comments are grouped apart, because joining both to a post would multiply them:
  // three likes and two comments would make six rows.
  const [likes, comments] = await Promise.all([
    db
      .select({
        postId: marks.targetId,
        total: count(),
        byViewer: sql<boolean>`bool_or(${marks.userId} = ${userId})`,
      })
      .from(marks)
      .where(and(eq(marks.type, "like"), inArray(marks.targetId, ids)))
      .groupBy(marks.targetId),
    db
      .select({ postId: messages.threadId, total: count() })
      .from(messages)
      .innerJoin(users, eq(users.id, messages.authorId))
      .where(and(inArray(messages.threadId, ids), isShownComment))
      .groupBy(messages.threadId),
  ]);
  // A post without likes or comments has no row in the groups, so the lookups below fall back to 0
  // and false.
  const likesOf = new Map<string, (typeof likes)[number]>(likes.map((row) => [row.postId, row]));
  const commentsOf = new Map<string, number>(comments.map((row) => [row.postId, row.total]));
  return rows.map(({ author, taskId, publishedAt, ...post }) => ({
    ...post,
    ...(author && { author: userReference(author, origin) }),
    ...(taskId && { taskId }),
    publishedAt: publishedAt.toISOString(),
    likeCount: likesOf.get(post.id)?.total ?? 0,
    commentCount: commentsOf.get(post.id) ?? 0,
    likedByMe: likesOf.get(post.id)?.byViewer ?? false,
  }));
}
