/** The slowest answer that somebody else gets until a piece of work is over, in milliseconds. */
export async function longestWait(address: string, isOver: () => boolean) {
  let longest = 0;
  while (!isOver()) {
    const start = performance.now();
    await (await fetch(`${address}/health`)).text();
    longest = Math.max(longest, performance.now() - start);
    await new Promise((done) => setTimeout(done, 10));
  }
  return longest;
}
