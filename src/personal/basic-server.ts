import { api } from "../client/api";
import { supplement } from "../client/replies";

function standingOf(status: string) {
  if (/^(verified|approved|active)$/.test(status)) return "verified";
  return status === "pending" ? status : "rejected";
}

/** A basic server has more words for an account in use, and does not repeat what was saved. */
supplement({
  "GET /profile/bindings": (reply, sent) =>
    sent && { items: reply.items.map((one) => ({ ...one, status: standingOf(one.status) })) },
  "PATCH /profile": ({ profile }) => (profile ? undefined : api("GET /profile")),
  async "POST /profile/real-name"({ verification }) {
    if (verification?.id) return undefined;
    const { profile } = await api("GET /profile");
    return profile.realNameStatus === "verified"
      ? { verification: { id: "", status: profile.realNameStatus } }
      : undefined;
  },
  "POST /invites/bind": (_reply, sent) =>
    !sent?.relationStatus
      ? api("GET /invites/mine").then(
          ({ invitation }) => invitation,
          () => undefined,
        )
      : undefined,
});
