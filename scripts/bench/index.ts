/*
 * Runs the measurements named on the command line, or all of them if none is named, and prints
 * each as a row of a table. Names are checked before anything is started. One browser and one
 * database service last for the whole run, while each measurement gets a server of its own. Every
 * row passes through one reporting function, which also counts the verdicts for the closing line.
 */
import { availableParallelism } from "node:os";
import { chromium } from "@playwright/test";
import { findChromium } from "../chromium.mjs";
import { needPort } from "../prepare.mjs";
import { boards } from "./boards";
import { consoleLists } from "./console";
import { dataCopy } from "./data-copy";
import { hallRedraw } from "./hall-redraw";
import type { Bench } from "./measurement";
import { messageCenter } from "./message-center";
import { pageLoad } from "./page-load";
import { plans } from "./plans";
import { publisherReads } from "./publisher-reads";
import { publisherSynchronisation } from "./publisher-synchronisation";
import { judge, type Row, TABLE_HEAD } from "./rows";
import { PORT, startBenchDatabase } from "./server";
import { signUps } from "./sign-ups";
import { sizes } from "./sizes";
import { synchronisation } from "./synchronisation";
import { taskList } from "./task-list";
import { workspace } from "./workspace";

/**
 * The keys are the names for the command line, and their order is the order of running. A new
 * measurement only has to be added here to be known and run.
 */
const measurements: Record<string, (bench: Bench) => Promise<void>> = {
  "hall-redraw": hallRedraw,
  "page-load": pageLoad,
  synchronisation,
  "message-center": messageCenter,
  "publisher-reads": publisherReads,
  "publisher-synchronisation": publisherSynchronisation,
  workspace,
  "data-copy": dataCopy,
  plans,
  "sign-ups": signUps,
  "task-list": taskList,
  console: consoleLists,
  boards,
};

const named = process.argv.slice(2);
const known = ["sizes", ...Object.keys(measurements)];
const unknown = named.filter((name) => !known.includes(name));
// A misspelt name ends the run at once instead of quietly measuring less than was asked for.
if (unknown.length > 0) {
  console.error(`No measurement is called ${unknown.join(", ")}. There are: ${known.join(", ")}.`);
  process.exit(1);
}

const isWanted = (name: string) => named.length === 0 || named.includes(name);
/**
 * The keys must be the very verdicts that `judge` returns, as they are used to count; they are
 * also printed at the end.
 */
const verdicts = { 达标: 0, 未达标: 0, 无目标: 0 };
function report(row: Row) {
  const { verdict, line } = judge(row);
  verdicts[verdict]++;
  console.log(line);
}

await needPort(PORT);
console.log(`目标适用于空闲的 8 核机器，本机为 ${availableParallelism()} 核。\n\n${TABLE_HEAD}`);
// Takes neither server nor browser, so it stands outside the list and runs before either is
// started.
if (isWanted("sizes")) sizes({ report });
const browser = await chromium.launch({ executablePath: findChromium() });
const database = await startBenchDatabase();
try {
  for (const [name, measure] of Object.entries(measurements)) {
    if (!isWanted(name)) continue;
    // Each has a new server and database, so that none is measured among another's leavings.
    const server = await database.startServer();
    // The server stops whether or not the measurement succeeds. A failure then leaves the loop, so
    // later measurements do not run, but the database and browser are still closed.
    await measure({ server, browser, report }).finally(server.stop);
  }
} finally {
  await database.stop();
  await browser.close();
}
console.log(
  `\n${Object.entries(verdicts)
    .map(([verdict, count]) => `${verdict} ${count} 项`)
    .join("，")}`,
);
