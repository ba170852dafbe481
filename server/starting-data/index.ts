import type { Database } from "../database/connection";
import type { Settings } from "../settings";
import { fillSample } from "./sample";

/** What a new server begins with. On a database that has it already nothing changes. */
export async function fillStartingData(
  db: Database,
  settings: Pick<Settings, "production">,
): Promise<string> {
  return settings.production ? "" : fillSample(db);
}
