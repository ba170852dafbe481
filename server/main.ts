import { readSettings, type Settings } from "./base/settings";
import { startProcesses } from "./start/processes";

/** What a stop has to end, as far as the start has come */
const running: (() => Promise<unknown>)[] = [];
let stopping = false;

for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => stop(0));
await start().catch(async (error) => {
  // A start that is interrupted by a stop fails somewhere. That is no fault to report.
  if (stopping) return;
  const { reasonOf } = await import("./start/reason");
  console.error(reasonOf(error));
  await stop(1);
});

async function start() {
  const settings = readSettings();
  const processes = startProcesses(settings.processes);
  // Loaded only now, while the first of those processes loads too.
  const { prepareDatabase } = await import("./start/prepare");
  let { databaseUrl = "" } = settings;
  let place = databaseUrl && `${new URL(databaseUrl).pathname.slice(1)} at ${new URL(databaseUrl).host}`;
  if (!databaseUrl) {
    const { startLocalPostgres } = await import("./database/local-postgres");
    const local = startLocalPostgres(settings.dataDir);
    // A database that is still starting has to be stopped too.
    running.push(async () => (await local.catch(() => null))?.stop());
    const { url, folder } = await local;
    databaseUrl = url;
    place = `in ${folder}`;
  }
  const database = await prepareDatabase({ ...settings, databaseUrl });
  running.push(database.close, processes.stop);
  if (!(await processes.serve(databaseUrl))) return stop(1);
  const address = settings.publicUrl ?? `http://127.0.0.1:${settings.port}`;
  const age = database.isNew ? "new " : "";
  console.log(`榕帆集 ${address}\nPort ${settings.port}, ${age}database ${place}\n${database.howToSignIn}`);
  if (settings.production) console.log(openness(settings) + nodeLife());
}

/** A server may run for years on what was new when it was set up. */
function nodeLife() {
  const [line = ""] = process.versions.node.split(".");
  const lastDays: Record<string, string> = {
    20: "2026-04-30",
    22: "2027-04-30",
    23: "2025-06-01",
    24: "2028-04-30",
    25: "2026-06-01",
  };
  const isOver = Date.now() > Date.parse(lastDays[line] ?? "9999-01-01");
  return isOver ? `\nNode.js ${line} gets no more fixes: install a newer one.` : "";
}

/** What the public finds, and what is still missing for it: a misspelt setting counts as none. */
function openness({ outside, company, icpNumber, wechatPayouts }: Settings) {
  const services = {
    SMS: outside.sms,
    identity: outside.identity,
    Alipay: outside.alipay,
    WeChat: outside.wechat,
  };
  const connected = Object.entries(services).filter(([, account]) => account);
  const missing = Object.entries({ ...services, COMPANY: company, ICP_NUMBER: icpNumber }).filter(
    ([, value]) => !value,
  );
  const listed = (entries: [string, unknown][]) => entries.map(([name]) => name).join(", ") || "nothing";
  const payouts = wechatPayouts ? "Alipay and WeChat" : "Alipay only";
  return `Connected: ${listed(connected)}. Missing: ${listed(missing)}. Withdrawals go to ${payouts}.`;
}

async function stop(exitCode: number) {
  if (stopping) return;
  stopping = true;
  for (const end of running.reverse()) await end();
  process.exit(exitCode);
}
