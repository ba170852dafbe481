import { CannotStart } from "./base/cannot-start";
import { readSettings } from "./base/settings";
import { startProcesses } from "./start/processes";

await start().catch(async (error) => {
  const { withoutValues } = await import("./database/faults");
  console.error(error instanceof CannotStart ? error.message : withoutValues(error));
  process.exit(1);
});

async function start() {
  const settings = readSettings();
  const processes = startProcesses(settings.processes);
  // Loaded only now, while the first of those processes loads too.
  const { prepareDatabase } = await import("./start/prepare");
  const database = await prepareDatabase(settings);
  if (!(await processes.serve(database.databaseUrl))) {
    await database.close();
    process.exit(1);
  }
  const address = settings.publicUrl ?? `http://127.0.0.1:${settings.port}`;
  console.log(`榕帆集 ${address}\n${database.howToSignIn}`);

  let stopping = false;
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    process.on(signal, async () => {
      if (stopping) return;
      stopping = true;
      await processes.stop();
      await database.close();
      process.exit(0);
    });
  }
}
