import { test as base, expect, type Page } from "@playwright/test";
import { hashPassword } from "../../server/account/passwords";
import { createUser } from "../../server/account/users";
import type { Database } from "../../server/database/connection";
import { PASSWORD } from "../../server/starting-data/sample";
import { displayTask } from "../../server/starting-data/task";
import { uploadedProof } from "../../server/testing/orders";
import { jpegAddress } from "../../server/testing/pictures";
import { journeySettings, openJourneyDatabase } from "./database";
import { keepSession, newPhone, type Person, personAt } from "./people";

type NewMember = Partial<Parameters<typeof createUser>[1]>;

interface Journey {
  /** Somebody of whom no other journey knows, known to the platform by identity. */
  newMember: (values?: NewMember) => Promise<Person>;
  /** The app as this person has it open, on a phone of their own. No error may stay uncaught in it. */
  openApp: (person: Person) => Promise<Page>;
}

/** For journeys that begin in the middle: what was there before is written straight into the server's database. */
export const test = base.extend<Journey, { db: Database }>({
  db: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern what a fixture needs
    async ({}, use) => {
      const { db, close } = await openJourneyDatabase();
      await use(db);
      await close();
    },
    { scope: "worker" },
  ],
  newMember: async ({ db, baseURL }, use) => {
    await use(async (values) => {
      const phone = values?.phone ?? newPhone();
      const passwordHash = await hashPassword(PASSWORD);
      const identity = { phone, passwordHash, identityStatus: "verified" as const, ...values };
      await db.transaction((tx) => createUser(tx, identity, journeySettings()));
      return personAt(`${baseURL}`, phone);
    });
  },
  openApp: async ({ browser }, use) => {
    const pages: Page[] = [];
    const uncaught: Error[] = [];
    await use(async ({ session }) => {
      const page = await browser.newPage();
      pages.push(page);
      page.on("pageerror", (error) => {
        // Where the app has been left, the scripts below find no storage.
        if (page.url() !== "about:blank") uncaught.push(error);
      });
      await keepSession(page, session);
      await page.addInitScript(() => localStorage.setItem("korvel-newbie-guide-dismissed", "1"));
      await page.goto("/");
      return page;
    });
    for (const page of pages) await page.close();
    expect(uncaught).toEqual([]);
  },
});

/** Also finds what another screen covers: where both have such a button, look for it inside the upper one. */
export const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
export const press = (page: Page, name: string | RegExp) => button(page, name).click();

export const openTab = (page: Page, name: "首页" | "任务大厅" | "发现" | "我的") =>
  page.getByRole("navigation", { name: "主导航" }).getByRole("button", { name }).click();

/** The message may have gone again already, but its words stay where they stood. */
export const isTold = (page: Page, message: string | RegExp) =>
  expect(page.getByRole("status", { includeHidden: true }).filter({ hasText: message })).toBeAttached();

/** The phone's own back button, as its shell reports it; false when nothing is left to leave. */
export const goBack = (page: Page) =>
  page.evaluate(() => (window as unknown as { __kvlHandleAndroidBack(): boolean }).__kvlHandleAndroidBack());

/** The server carries out the next request to this address, and its answer is lost. */
export const loseReply = (page: Page, address: string) =>
  page.route(address, (route) => route.fetch().then(() => route.abort()), { times: 1 });

type Task = { id: string; version?: number };

export async function signUp(worker: Person, task: Task): Promise<string> {
  const { application } = await worker.post(`/tasks/${task.id}/applications`, {
    expectedTaskVersion: task.version ?? 1,
  });
  return application.id;
}

export async function submit(db: Database, worker: Person, task: Task): Promise<string> {
  const id = await signUp(worker, task);
  const proofs = [await uploadedProof(db, worker.session.user.id)];
  const submission = { proofs, note: "完成", stepValues: [], expectedRevision: 0 };
  await worker.post(`/applications/${id}/submissions`, submission);
  return id;
}

export const review = (publisher: Person, applicationId: string, decision: object) =>
  publisher.post(`/publisher/applications/${applicationId}/review`, { expectedRevision: 1, ...decision });

/** Rejected three times, then appealed */
export async function openDispute(db: Database, publisher: Person, worker: Person): Promise<string> {
  const task = await db.transaction((tx) =>
    displayTask(tx, { publisherId: publisher.session.user.id, title: "整理旧书清单" }),
  );
  const id = await signUp(worker, task);
  for (let round = 0; round < 3; round++) {
    const proofs = [await uploadedProof(db, worker.session.user.id)];
    await worker.post(`/applications/${id}/submissions`, {
      proofs,
      note: "完成",
      stepValues: [],
      expectedRevision: round,
    });
    await review(publisher, id, {
      decision: "reject",
      reason: "截图不完整",
      evidence: [jpegAddress],
      expectedRevision: round + 1,
    });
  }
  const appeal = {
    category: "审核结果有误",
    reason: "审核结果有误：截图里能看到全部要求的内容",
    evidence: [jpegAddress],
  };
  return (await worker.post(`/applications/${id}/disputes`, appeal)).dispute.id;
}
