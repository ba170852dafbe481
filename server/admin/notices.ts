/*
 * Serves the notices of administrators: a filtered page, the number of unread ones, and marking
 * one or all as read. Counting and marking are taken ready-made from noticesIn, and the page is
 * asked for with the same "admin", so the routes work on one set of notices.
 */
import { and } from "drizzle-orm";
import {
  CountAdminNotices,
  ListAdminNotices,
  MarkAdminNoticeRead,
  MarkAdminNoticesRead,
} from "../../contract/admin/overview";
import type { Database } from "../database/connection";
import { notices } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { noticePage, noticesIn } from "../messages/notifications";
import { equalIfGiven } from "./list-parts";

/** What the bell of the console counts. Each administrator has his own read marks. */
export const adminNoticeRoutes: Routes = async (app) => {
  const own = noticesIn("admin");
  answer(app, ListAdminNotices, read(listNotices), administrator);
  answer(app, CountAdminNotices, read(own.countUnread), administrator);
  answer(app, MarkAdminNoticeRead, transact(own.markRead), administrator);
  answer(app, MarkAdminNoticesRead, transact(own.markAllRead), administrator);
};

function listNotices(db: Database, { user, query }: Asked<typeof ListAdminNotices>) {
  // Filters not given are undefined and left out; with none given, the whole condition is
  // undefined and restricts nothing.
  const wanted = and(
    equalIfGiven(notices.severity, query.severity),
    equalIfGiven(notices.type, query.type),
    equalIfGiven(notices.entityType, query.entityType),
  );
  return noticePage(db, user.id, "admin", query, wanted);
}
