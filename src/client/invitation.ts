import { api } from "./api";
import { remote } from "./remote";

/** Who has invited the user, and whom the user has. The server first books what invitations have earned since. */
export const invite = remote(async () => {
  await api("POST /invites/reconcile", { body: {} }).catch(() => {});
  return api("GET /invites/mine");
}, null);
