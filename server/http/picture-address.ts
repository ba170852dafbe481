/** Stored texts name the server's own files without a host, because a server may be reached by several names. */
const OWN_FILES = "/api/v1/files/";

export const picturePath = (fileId: string) => `${OWN_FILES}pictures/${fileId}`;
export const downloadPath = (token: string) => `${OWN_FILES}downloads/${token}`;

/** The address as a reply gives it; outside addresses and "" stay as they are. */
export function absoluteAddress(origin: string, address: string): string {
  return address.startsWith(OWN_FILES) ? origin + address : address;
}

/** A user's picture in a reply, as small as it is shown; "" when the app shall draw its own. */
export function avatarAddress(origin: string, avatarId: string | null): string {
  return avatarId ? `${origin}${picturePath(avatarId)}?size=avatar` : "";
}
