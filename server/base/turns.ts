import { conflict, rateLimited } from "./refusal";

/** A longer queue would outlast the app's timeout. */
const MOST_WAITING = 200;

interface Waiting {
  begin: () => void;
  leave: (refusal: Error) => void;
  isAwaited: () => boolean;
}

export const noLongerAwaited = () => conflict("连接已断开，请重试");

/**
 * A semaphore: runs at most `atOnce` jobs, queues the rest, and refuses when the queue is full. A job that nobody waits
 * for any more is skipped.
 */
export function turns(atOnce: number, tooBusy: string, mostWaiting = MOST_WAITING) {
  let free = atOnce;
  let waiting: Waiting[] = [];

  function leaveOutUnawaited() {
    for (const { leave, isAwaited } of waiting) if (!isAwaited()) leave(noLongerAwaited());
    waiting = waiting.filter(({ isAwaited }) => isAwaited());
  }

  return async function inTurn<Result>(work: () => Promise<Result>, isAwaited = () => true): Promise<Result> {
    if (free > 0) free--;
    else {
      if (waiting.length >= mostWaiting) leaveOutUnawaited();
      if (waiting.length >= mostWaiting) throw rateLimited(tooBusy, 10);
      await new Promise<void>((begin, leave) => waiting.push({ begin, leave, isAwaited }));
    }
    try {
      if (!isAwaited()) throw noLongerAwaited();
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next.begin();
      else free++;
    }
  };
}

/** A queue for each user or network in front of a shared semaphore, so that none holds more than `atOnce` places in it. */
export function ownTurns(tooBusy: string, { atOnce = 1, mostWaiting = MOST_WAITING } = {}) {
  const lines = new Map<string, { inTurn: ReturnType<typeof turns>; length: number }>();

  return async function inOwnTurn<Result>(
    owner: string,
    work: () => Promise<Result>,
    isAwaited?: () => boolean,
  ): Promise<Result> {
    const line = lines.get(owner) ?? { inTurn: turns(atOnce, tooBusy, mostWaiting), length: 0 };
    lines.set(owner, line);
    line.length++;
    try {
      return await line.inTurn(work, isAwaited);
    } finally {
      if (--line.length === 0) lines.delete(owner);
    }
  };
}
