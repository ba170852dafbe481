/**
 * Lets all who ask the same while a read of it runs share the next one. Nobody is given a read that began before
 * he asked, so whoever has just written sees what he wrote, in whichever process.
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
