/*
 * Builds the request object that the app's handlers expect, without HTTP, so the sample can call
 * the same functions as real users do.
 */
import type { Id } from "../../../contract/common";
import type { Body, Endpoint } from "../../../contract/endpoint";
import { clock } from "../../base/clock";
import { newId } from "../../base/ids";
import type { Settings } from "../../base/settings";
import type { Tx } from "../../database/connection";
import type { Asked } from "../../http/asked";
import type { Storage } from "../../outside/storage";
import { findUser } from "../../records/users";

/** Requests of the sample's people, for the functions that answer the app's. */
export function askingIn(tx: Tx, storage: Storage, settings: Settings) {
  return async <E extends Endpoint>(userId: Id<"user">, id: string, body: Body<E>) => {
    const { publicId, role } = await findUser(tx, userId);
    // Dated by the clock, as if the password had just been typed.
    const user = { id: userId, publicId, role, sessionId: newId<"session">(), typedPasswordAt: clock.now() };
    const from = { deviceId: null, networkAddress: "", userAgent: "", origin: "" };
    // The cast switches type checking off: a field that handlers newly read must be added here by
    // hand.
    return { user, params: { id }, body, ...from, storage, settings } as unknown as Asked<E>;
  };
}

export type Asking = ReturnType<typeof askingIn>;
