import { session } from "../client/session";
import { readStoredJson, store } from "../common/storage";
import { gateField, registrationProof, setAuthMode } from "./sign-in-gate";

/** The number of whoever sent the invitation link. */
let invitedBy = /^\d{6}$/.exec(new URLSearchParams(location.search).get("inviteCode") ?? "")?.[0] ?? "";

const INVITE_CODE_KEY = "kvl.invite-code.v1";

export function startInvitation() {
  gateField("inviteCode").defaultValue = invitedBy;
  gateField("inviteCode").addEventListener("input", keepInviteCode);
  gateField("phone").addEventListener("input", offerInviteCode);
  if (!registrationProof.mayHaveSms()) store(INVITE_CODE_KEY, null);
  if (invitedBy) setAuthMode("register");
}

/** For the page in which the registration goes on once the SMS is read: without the code its inviter earns nothing. */
export function keepInviteCode() {
  const [phone, code] = [gateField("phone").value, gateField("inviteCode").value];
  store(INVITE_CODE_KEY, JSON.stringify({ phone, code, invitedBy }));
}

/**
 * Only with the number that it was typed for, as the next person at this phone has another inviter, and not over that of
 * a newer link. A default leaves alone what is typed or emptied here.
 */
function offerInviteCode() {
  if (!registrationProof.mayHaveSms()) return;
  const kept = readStoredJson(INVITE_CODE_KEY) as Record<"phone" | "code" | "invitedBy", string> | null;
  const isMeant = kept?.phone === gateField("phone").value && (!invitedBy || invitedBy === kept.invitedBy);
  gateField("inviteCode").defaultValue = isMeant ? kept.code : invitedBy;
}

/** It was for one: the next who registers here has no inviter. */
export function forgetInvitation() {
  leaveInvitationAddress();
  store(INVITE_CODE_KEY, null);
  invitedBy = "";
  gateField("inviteCode").defaultValue = "";
}

/** Whoever registers by an address that is kept or shared is its inviter's for good: only the user's own may stay. */
export function leaveInvitationAddress() {
  const page = location.pathname.replace(/register$/, "");
  if (page === location.pathname || invitedBy === session()?.user.publicId) return;
  history.replaceState(history.state, "", page);
}
