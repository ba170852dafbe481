import type { PayoutBinding } from "../../contract/profile";
import { api } from "../client/api";
import { known, supplement } from "../client/replies";

const standings: Partial<Record<string, PayoutBinding["status"]>> = {
  pending: "pending",
  verified: "verified",
  approved: "verified",
  active: "verified",
  rejected: "rejected",
  failed: "rejected",
};

/** In any other state an account is told, but not bound: without a status, as screens read one that is not there. */
const inOurWords = (binding: PayoutBinding) =>
  ({ ...binding, status: standings[binding.status] }) as PayoutBinding;

const outcomeOf = known(["verified", "pending", "rejected", "failed"], "pending");

/** A basic server has more words for an account in use, and does not repeat what was saved. */
supplement({
  "GET /profile/bindings": ({ items }, sent) => sent && { items: items.map(inOurWords) },
  "PUT /profile/bindings/alipay": ({ binding }) => binding && { binding: inOurWords(binding) },
  "PATCH /profile": ({ profile }) => (profile ? undefined : api("GET /profile")),
  async "POST /profile/real-name"({ verification }) {
    if (verification?.id)
      return { verification: { ...verification, status: outcomeOf(verification.status) } };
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
