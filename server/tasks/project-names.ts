import { asc, desc, eq, sql } from "drizzle-orm";
import { ListProjectNames } from "../../contract/tasks";
import { projectKey } from "../../rules/projects";
import type { Database, Tx } from "../database/connection";
import { projectNames } from "../database/schema";
import { contains } from "../database/search";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";

export const projectNameRoutes: Routes = async (app) => {
  answer(app, ListProjectNames, read(searchNames));
};

async function searchNames(db: Database, { query }: Asked<typeof ListProjectNames>) {
  const { id, name, nameKey } = projectNames;
  const key = projectKey(query.search ?? "");
  if (key === "") return { items: [] };
  const items = await db
    .select({ id, name })
    .from(projectNames)
    .where(contains(nameKey, key))
    .orderBy(desc(eq(nameKey, key)), sql`length(${nameKey})`, asc(nameKey))
    .limit(limitOf(query, 30));
  return { items };
}

/** A name that the library knows is written as it stands there. */
export async function knownSpelling(tx: Tx, name: string): Promise<string> {
  const [known] = await tx
    .select()
    .from(projectNames)
    .where(eq(projectNames.nameKey, projectKey(name)));
  return known?.name ?? name;
}

/** Takes the name of an approved task into the library, and gives its spelling: another task may have been first. */
export async function approveName(tx: Tx, name: string): Promise<string> {
  await tx
    .insert(projectNames)
    .values({ name, nameKey: projectKey(name) })
    .onConflictDoNothing();
  return knownSpelling(tx, name);
}
