import { and, desc, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListExports } from "../../contract/publisher";
import { answer, type Routes } from "../answer";
import { type Asked, limitOf } from "../asked";
import { clock } from "../clock";
import type { Database } from "../database/connection";
import { dataExports } from "../database/schema";
import { read } from "../transact";

export const exportRoutes: Routes = async (app) => {
  answer(app, ListExports, read(listExports));
};

async function listExports(db: Database, { user, query }: Asked<typeof ListExports>) {
  const rows = await db
    .select()
    .from(dataExports)
    .where(and(eq(dataExports.userId, user.id), eq(dataExports.type, "applications")))
    .orderBy(desc(dataExports.id))
    .limit(limitOf(query));
  const now = clock.now();
  return {
    items: rows.map(({ id, taskId, fileName, createdAt, rowCount, expiresAt }) => ({
      id,
      taskId: taskId as Id<"task">,
      fileName,
      createdAt: createdAt.toISOString(),
      rowCount,
      downloadable: expiresAt > now,
      expiresAt: expiresAt.toISOString(),
    })),
  };
}
