/*
 * Brings a task from a filled form to a draft, a reviewed listing and orders in a chosen state,
 * with the publisher, administrator and workers acting through the API. `newDraft` returns the
 * handle on which the rest is done, and `newListing` takes that same handle through submission and
 * approval. Writes to the existing task read its version just before they are sent.
 */
import { randomUUID } from "node:crypto";
import type { TaskBody } from "../../contract/publishing";
import type { OwnTask } from "../../contract/tasks";
import { fund } from "./money";
import { workerOn } from "./orders";
import { jpegAddress } from "./pictures";
import type { TestServer } from "./server";

/**
 * Serves as the form's only step, and its instruction also as the only proof requirement, so the
 * texts agree.
 */
export const screenshot = {
  type: "screenshot",
  instruction: "上传截图",
  proof: "",
  asset: jpegAddress,
} as const;

/** 2.00 × 10, ready to be submitted */
export const filledForm: TaskBody = {
  title: "体验新应用",
  category: "下载体验",
  bountyName: "云雀网盘",
  description: "注册后截图",
  taskUrl: "",
  steps: [screenshot.instruction],
  stepDetails: [screenshot],
  proofRequirements: [screenshot.instruction],
  unitReward: "2.00",
  totalSlots: 10,
  submitLimitMinutes: 10_080,
  reviewLimitMinutes: 4320,
  repeatMode: "once",
  repeatMax: 1,
  hideSameBountyAfterCompletion: false,
  regionMode: "all",
  regions: "",
};

/** A verified publisher with a draft, and an administrator. Every write sends the task's version of that moment. */
export async function newDraft(server: TestServer, form: Partial<TaskBody> = {}, bountyCents = 100_00) {
  const publisher = await server.newUser({ identityStatus: "verified" });
  const administrator = await server.newUser({ role: "admin", displayName: "榕帆运营" });
  // The default of 10,000 cents is 100.00, while the form's rewards come to 10 × 2.00 = 20.00.
  await fund(server, publisher, { bountyCents });
  // Gives the raw response, so a test can also check a refused form. `body` comes last and may
  // replace the intent or the key.
  const create = (body: object = {}) =>
    publisher.ask("POST", "/tasks", {
      ...filledForm,
      intent: "create",
      idempotencyKey: randomUUID(),
      ...body,
    });
  // The first creation has to succeed, because every call below needs this id.
  const { id }: OwnTask = (await create(form)).json().task;
  const shown = async (): Promise<OwnTask> => (await publisher.read(`/tasks/${id}`)).task;
  // Each call makes a new key. To repeat a request, pass `idempotencyKey` in the body, and to send
  // an outdated version, `expectedVersion`.
  const asSeen = async (body: object) => ({
    expectedVersion: (await shown()).version,
    idempotencyKey: randomUUID(),
    ...body,
  });
  return {
    id,
    publisher,
    administrator,
    create,
    shown,
    balance: async (): Promise<number> => (await publisher.read("/wallet")).account.bounty_balance_cents,
    edit: async (body: object) => publisher.ask("PATCH", `/publisher/tasks/${id}`, await asSeen(body)),
    submit: async (body = {}) => publisher.ask("POST", `/tasks/${id}/submit-review`, await asSeen(body)),
    /** POST /publisher/tasks/{id}/{operation} */
    operate: async (operation: string, body = {}) =>
      publisher.ask("POST", `/publisher/tasks/${id}/${operation}`, await asSeen(body)),
    // The reason goes along with approvals too, unless `body` replaces it.
    decide: async (decision: "approve" | "reject", body = {}) =>
      administrator.ask(
        "POST",
        `/admin/tasks/${id}/review`,
        await asSeen({ decision, reason: "步骤不清楚", ...body }),
      ),
    /** A new worker, whose order has come so far. */
    async order(...steps: ("submit" | "approve" | "reject" | "cancel")[]) {
      const actor = await workerOn(server, publisher, id);
      await actor.signUp();
      // Steps run strictly one after another, as each starts from the state that the last one
      // left: "submit", "reject" gives a rejected submission.
      for (const step of steps) await actor[step]();
      return actor;
    },
  };
}

export type Posted = Awaited<ReturnType<typeof newDraft>>;

/** The same, paid and approved. */
export async function newListing(...draft: Parameters<typeof newDraft>): Promise<Posted> {
  // Takes the same form changes and funds as `newDraft`. The task must be submitted before the
  // administrator can decide on it.
  const posted = await newDraft(...draft);
  await posted.submit();
  await posted.decide("approve");
  return posted;
}
