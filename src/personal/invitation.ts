import { api } from "../backend/api";
import { remote } from "../backend/remote";

/** Who has invited the user. The server first books what invitations have earned since. */
export const invite = remote(async () => {
  await api("POST /invites/reconcile").catch(() => {});
  return api("GET /invites/mine");
}, null);
