import { conflict, rateLimited } from "./refusal";

/** A longer queue would outlast the app's timeout. */
const MOST_WAITING = 200;

/** A semaphore: runs at most `atOnce` jobs, queues the rest, and refuses when the queue is full. */
export function turns(atOnce: number, tooBusy: string) {
  let free = atOnce;
  const waiting: (() => void)[] = [];

  return async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (free > 0) free--;
    else if (waiting.length >= MOST_WAITING) throw rateLimited(tooBusy, 10);
    else await new Promise<void>((begin) => waiting.push(begin));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
}

/** A queue for each user or network in front of a shared semaphore, so that one holds at most one place in that. */
export function ownTurns(tooBusy: string) {
  const lines = new Map<string, { inTurn: ReturnType<typeof turns>; length: number }>();

  /** Work that nobody waits for any more when its turn comes is skipped. */
  return async function inOwnTurn<Result>(
    owner: string,
    work: () => Promise<Result>,
    isAwaited = () => true,
  ): Promise<Result> {
    const line = lines.get(owner) ?? { inTurn: turns(1, tooBusy), length: 0 };
    lines.set(owner, line);
    line.length++;
    try {
      return await line.inTurn(async () => {
        if (!isAwaited()) throw conflict("连接已断开，请重试");
        return work();
      });
    } finally {
      if (--line.length === 0) lines.delete(owner);
    }
  };
}
