import { asc, eq } from "drizzle-orm";
import { ListProjectNames } from "../../contract/tasks";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import type { Database } from "../database/connection";
import { projectNames } from "../database/schema";
import { read } from "../transact";

export const projectNameRoutes: Routes = async (app) => {
  answer(app, ListProjectNames, read(listProjectNames));
};

async function listProjectNames(db: Database, _asked: Asked<typeof ListProjectNames>) {
  const { id, name } = projectNames;
  const rows = await db
    .select({ id, name })
    .from(projectNames)
    .where(eq(projectNames.status, "approved"))
    .orderBy(asc(name));
  return { items: rows.map((row) => ({ ...row, status: "approved" as const })) };
}
