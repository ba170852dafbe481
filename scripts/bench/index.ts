import { chromium } from "@playwright/test";
import { findChromium } from "../chromium.mjs";
import { boards } from "./boards";
import { consoleLists } from "./console";
import { dataCopy } from "./data-copy";
import { hallRedraw } from "./hall-redraw";
import type { Bench, Row } from "./measurement";
import { messageCenter } from "./message-center";
import { pageLoad } from "./page-load";
import { plans } from "./plans";
import { publisherReads } from "./publisher-reads";
import { publisherSynchronisation } from "./publisher-synchronisation";
import { startBenchServer } from "./server";
import { signUps } from "./sign-ups";
import { sizes } from "./sizes";
import { synchronisation } from "./synchronisation";
import { taskList } from "./task-list";
import { workspace } from "./workspace";

const measurements: Record<string, (bench: Bench) => Promise<Row[]>> = {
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
  sizes,
};

const named = process.argv.slice(2);
const known = Object.keys(measurements);
const unknown = named.filter((name) => !known.includes(name));
if (unknown.length > 0) {
  console.error(`No measurement is called ${unknown.join(", ")}. There are: ${known.join(", ")}.`);
  process.exit(1);
}

const rows: Row[] = [];
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  for (const [name, measure] of Object.entries(measurements)) {
    if (named.length > 0 && !named.includes(name)) continue;
    console.log(`${name} …`);
    // Each has a new server and database, so that none is measured among another's leavings.
    const server = await startBenchServer();
    rows.push(...(await measure({ server, browser }).finally(server.stop)));
  }
} finally {
  console.table(rows);
  await browser.close();
}
