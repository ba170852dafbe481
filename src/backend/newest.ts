/** Of reads that overlap only the one asked last may change what the app shows. */
const asked = new Map<string, number>();

/** Reads, and applies the reply unless a newer read of the scope has begun meanwhile. */
export async function newest<Reply>(
  scope: string,
  read: () => Promise<Reply>,
  apply: (reply: Reply) => unknown,
) {
  const number = (asked.get(scope) ?? 0) + 1;
  asked.set(scope, number);
  const reply = await read();
  if (asked.get(scope) === number) apply(reply);
}

/** The replies on their way are another user's: none of them may be applied any more. */
export function dropRunningReads() {
  for (const [scope, number] of asked) asked.set(scope, number + 1);
}
