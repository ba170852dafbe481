/** Deadlines are the server's, and the clock of a phone may be an hour wrong. */
let aheadMs = 0;

/** What the server's clock says now. */
export const serverNow = () => Date.now() + aheadMs;

/** Corrects our offset by a reply's `Date` header, only if that second cannot lie between request and reply. */
export function followServerClock(date: string | null, sentAt: number, receivedAt = Date.now()) {
  const second = Date.parse(date ?? "");
  const [least, most] = [second - receivedAt, second + 1000 - sentAt];
  if (aheadMs < least || aheadMs > most) aheadMs = (least + most) / 2;
}
