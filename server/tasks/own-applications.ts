import { desc, eq, sql } from "drizzle-orm";
import { CancelApplication, ListOwnApplications, RatePublisher } from "../../contract/applications";
import { standingAfter } from "../../rules/applications";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { applications, users } from "../database/schema";
import { conflict } from "../refusal";
import { read, transact } from "../transact";
import { applicationReplies } from "./application-reply";
import { deadlinesFirst } from "./deadlines";
import { checkRevision, lockApplication, lockOrder } from "./locks";
import { close } from "./settle";

export const ownApplicationRoutes: Routes = async (app) => {
  answer(app, ListOwnApplications, read(listOwn), deadlinesFirst);
  answer(app, CancelApplication, transact(cancel), deadlinesFirst);
  answer(app, RatePublisher, transact(rate), deadlinesFirst);
};

async function listOwn(db: Database, { user, origin }: Asked<typeof ListOwnApplications>) {
  const rows = await db
    .select()
    .from(applications)
    .where(eq(applications.memberId, user.id))
    .orderBy(desc(applications.id));
  return { items: await applicationReplies(db, rows, origin) };
}

async function cancel(tx: Tx, { user, params, body }: Asked<typeof CancelApplication>) {
  const order = await lockOrder(tx, params.id, user.id);
  const { application } = order;
  const next = standingAfter("cancel", application, clock.now());
  if (!next) throw conflict("只有进行中的报名可以取消或超时");
  checkRevision(application, body.expectedRevision);
  await close(tx, order, next.status);
  return {};
}

async function rate(tx: Tx, { user, params, body }: Asked<typeof RatePublisher>) {
  const application = await lockApplication(tx, params.id, user.id);
  if (application.status !== "approved") throw conflict("只有审核通过的任务可以评价");
  if (application.rating !== null) throw conflict("该任务已经评价，不能重复提交");
  const { rating, tags } = body;
  await tx
    .update(applications)
    .set({ rating, ratingTags: [...new Set(tags)] })
    .where(eq(applications.id, application.id));
  await tx
    .update(users)
    .set({
      ratings: sql`${users.ratings} + 1`,
      goodRatings: sql`${users.goodRatings} + ${rating >= 4 ? 1 : 0}`,
    })
    .where(eq(users.id, application.taskSnapshot.publisherId));
  return {};
}
