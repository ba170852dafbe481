/**
 * Coalesces equal reads: all callers who arrive while one runs share the next one. Nobody gets a read that began
 * before the call, so a user always sees his own writes, in whichever process.
 */
export function sharedReads<Result>() {
  const reads = new Map<string, { running: Promise<Result>; next?: Promise<Result> }>();

  function begin(question: string, read: () => Promise<Result>) {
    const running = read().finally(() => {
      if (!reads.get(question)?.next) reads.delete(question);
    });
    reads.set(question, { running });
    return running;
  }

  return (question: string, read: () => Promise<Result>): Promise<Result> => {
    const others = reads.get(question);
    if (!others) return begin(question, read);
    const afterwards = () => begin(question, read);
    others.next ??= others.running.then(afterwards, afterwards);
    return others.next;
  };
}
