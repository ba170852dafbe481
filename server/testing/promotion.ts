/*
 * Sets up a verified publisher with a published task and a funded bounty wallet, and wraps the
 * endpoints for promotion and purchases in short calls. Reads must succeed, while writes give the
 * parsed reply whatever its status, so a test can examine refusals as well. Task operations such
 * as `boost` run through `operate`, which first reads the task for its version.
 */
import { randomUUID } from "node:crypto";
import type { CommerceState } from "../../contract/commerce";
import type { SchedulePlan } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
import { fund } from "./money";
import type { TestServer } from "./server";

/** A publisher with a task on display and some money. Every write sends the version of that moment. */
export async function newPromoter(server: TestServer, bountyCents = 1000_00) {
  const user = await server.newUser({ identityStatus: "verified" });
  const { id } = await server.publish({ publisherId: user.id });
  await fund(server, user, { bountyCents });
  const get = async (path: string) => user.read(path);
  // The body follows the fresh key, so a test can pass a key of its own to repeat a request.
  const write = async (method: "POST" | "PUT" | "PATCH" | "DELETE", path: string, body: object) =>
    (await user.ask(method, path, { idempotencyKey: randomUUID(), ...body })).json();
  const own = `/publisher/tasks/${id}`;
  const shown = async (): Promise<OwnTask> => (await get(`/tasks/${id}`)).task;
  const operate = async (operation: string, body = {}) =>
    write("POST", `${own}/${operation}`, { expectedVersion: (await shown()).version, ...body });
  return {
    user,
    id,
    get,
    shown,
    operate,
    boost: (type: string, body = {}) => operate("boosts", { type, ...body }),
    buy: (productId: string, body = {}) =>
      write("POST", "/product-orders", { productId, paymentMethod: "wallet", ...body }),
    settings: (body: object) => write("PUT", `${own}/settings`, body),
    plans: async (): Promise<SchedulePlan[]> => (await get(`${own}/schedule-plans`)).items,
    addPlan: (body: object) => write("POST", `${own}/schedule-plans`, body),
    // The version is that of the `plan` passed in, not of a new read. After a change, take the
    // plan from `plans` again, or the old version is sent.
    changePlan: (plan: SchedulePlan, body: object, method: "PATCH" | "DELETE" = "PATCH") =>
      write(method, `${own}/schedule-plans/${plan.id}`, { expectedVersion: plan.version, ...body }),
    /** Membership, stock by type and balance in one record */
    async mine() {
      const { membership, inventory, topSeconds, dailyBenefits }: CommerceState = await get("/commerce/mine");
      // Gives undefined, not 0, for a type that has no row.
      const stock = (type: string) => inventory.find((row) => row.type === type)?.quantity;
      return {
        ...membership,
        topSeconds,
        top: stock("top"),
        refresh: stock("refresh"),
        recommend: stock("recommend"),
        free: dailyBenefits.freeRefreshRemaining,
        bountyCents: (await get("/wallet")).account.bounty_balance_cents,
      };
    },
  };
}
