let offset = 0;

/** The server's time. Everything that stores or compares a time asks here, so that tests can move it. */
export const clock = {
  now: () => new Date(Date.now() + offset),
};

/**
 * From the given time on the clock keeps running; null returns it to the real time. Set past a session's end, it ends
 * that session.
 */
export function setClock(date: Date | null) {
  offset = date ? date.getTime() - Date.now() : 0;
}

export function advanceClock(milliseconds: number) {
  offset += milliseconds;
}

export function isoOrNull(date: Date | null): string | null {
  return date ? date.toISOString() : null;
}
