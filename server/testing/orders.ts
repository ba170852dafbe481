/*
 * Leads one worker's sign-up on a task through its life over the server's routes. The closure in
 * workerOn remembers the application as last seen, and each later step sends its id and revision
 * and then reads it again. So signUp has to come before the other steps, and steps on one order
 * have to run one after another.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { newId } from "../base/ids";
import { type Database, only } from "../database/connection";
import { files, tasks } from "../database/schema";
import { jpegAddress } from "./pictures";
import type { TestServer, TestUser } from "./server";

/** An uploaded and checked picture. */
export async function uploadedProof(db: Database, ownerId: Id<"user">): Promise<Id<"file">> {
  // Serves as storage key too. Only the row is written, with no picture behind it.
  const id = newId<"file">();
  await db.insert(files).values({
    id,
    ownerId,
    purpose: "task_proof",
    contentType: "image/jpeg",
    sizeBytes: 11,
    sha256: Buffer.alloc(32),
    storageKey: id,
    uploadStatus: "uploaded",
    scanStatus: "clean",
  });
  return id;
}

type Published = Partial<Parameters<TestServer["publish"]>[0]>;

/** One task, its publisher and one worker, who do what their screens let them do. */
export async function openOrder(server: TestServer, values: Published = {}) {
  const publisher = await server.newUser();
  const task = await server.publish({ totalSlots: 5, publisherId: publisher.id, ...values });
  return { publisher, task, ...(await workerOn(server, publisher, task.id)) };
}

export async function workerOn(
  server: TestServer,
  publisher: TestUser,
  taskId: Id<"task">,
  member?: TestUser,
) {
  // A given member is used as he is, which lets one user work on several tasks.
  const worker = member ?? (await server.newUser());
  let application: ServerApplication | undefined;
  const own = async (): Promise<ServerApplication> => {
    // Takes the first sign-up listed, so with several tasks the steps follow whichever one the
    // server puts first.
    const { items } = await worker.read("/applications/mine");
    return items[0];
  };
  /** A write on the sign-up as its user last saw it */
  const write = async (user: TestUser, path: string, body: object) => {
    // Before signUp there is no application, and this line throws.
    const { id, revision: expectedRevision } = application as ServerApplication;
    // The body comes last, so a test can send an outdated revision or a key already used.
    const reply = await user.ask("POST", path.replace(":id", id), {
      expectedRevision,
      idempotencyKey: randomUUID(),
      ...body,
    });
    // Read again even after a refusal, so the next step starts from the server's present revision.
    application = await own();
    return reply;
  };
  const steps = {
    signUp: async () => {
      // Reads the version at the moment of signing up, so an earlier change to the task does not
      // get in the way.
      const { version } = await only(server.db.select().from(tasks).where(eq(tasks.id, taskId)));
      const body = { expectedTaskVersion: version, idempotencyKey: randomUUID() };
      const reply = await worker.ask("POST", `/tasks/${taskId}/applications`, body);
      application = reply.json().application;
      return reply;
    },
    // Uploads a new proof in the worker's name each time; the body can replace it or any other
    // field.
    submit: async (body: object = {}) =>
      write(worker, "/applications/:id/submissions", {
        proofs: [await uploadedProof(server.db, worker.id)],
        note: "已按任务步骤完成并提交验证资料",
        stepValues: [],
        ...body,
      }),
    cancel: () => write(worker, "/applications/:id/cancel", {}),
    appeal: (words = "截图里能看到全部要求的内容") =>
      write(worker, "/applications/:id/disputes", {
        category: "审核结果有误",
        reason: `审核结果有误：${words}`,
        evidence: [jpegAddress],
      }),
    approve: () => write(publisher, "/publisher/applications/:id/review", { decision: "approve" }),
    reject: () =>
      write(publisher, "/publisher/applications/:id/review", {
        decision: "reject",
        reason: "截图不完整",
        evidence: [jpegAddress],
      }),
  };
  return { worker, own, ...steps };
}

export type Actor = Awaited<ReturnType<typeof workerOn>>;
