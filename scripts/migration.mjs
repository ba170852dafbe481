import { spawnSync } from "node:child_process";
import { readdirSync, rmSync } from "node:fs";

// The next migration is worked out from the newest picture of the schema alone: the older ones are not kept.
const { status } = spawnSync(
  process.execPath,
  ["node_modules/drizzle-kit/bin.cjs", "generate", ...process.argv.slice(2)],
  { stdio: "inherit" },
);
const folder = "server/database/migrations/meta";
const snapshots = readdirSync(folder)
  .filter((name) => name.endsWith("_snapshot.json"))
  .sort();
for (const older of snapshots.slice(0, -1)) rmSync(`${folder}/${older}`);
process.exitCode = status ?? 1;
