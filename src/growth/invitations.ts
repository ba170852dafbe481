import type { InviteProgramState } from "../../contract/invites";
import { invite } from "../client/invitation";
import { session } from "../client/session";
import { html, type Markup } from "../common/markup";
import { type Source, together, whenRead } from "../shell/lists";
import type { View } from "../shell/views";

/** The user's own number, known before anything is read */
export const inviteCode = () => session()?.user.publicId || "------";

/** The `read` and `draw` of a view of the invitation programme. No figure shows before the server has told it. */
export function ofInvitations(
  draw: (state: InviteProgramState) => Markup,
  ...others: Source[]
): Required<Pick<View, "read" | "draw">> {
  const all = together(invite, ...others);
  return { read: all.read, draw: () => whenRead(all, () => html`${invite.value && draw(invite.value)}`) };
}

/** Takes over at once what a write has done. */
export function changeInvitations(change: (state: InviteProgramState) => Partial<InviteProgramState>) {
  if (invite.value) invite.set({ ...invite.value, ...change(invite.value) });
}
