import { statusMessage } from "../common/problem";
import { readTogether } from "../shell/lists";
import { redraw } from "../shell/redraw";

/** A cached value from the server. Screens draw it through `whenRead`. */
export interface Remote<Value> {
  /** Empty until it is read, and again for the next user */
  readonly value: Value;
  readonly isRead: boolean;
  /** Why the last read failed */
  readonly problem: string;
  /** Fails when the server cannot be asked; the value then stays. */
  read: () => Promise<void>;
  /** For whoever needs it to be known, however old: joins a first read that is on its way. */
  readOnce: () => Promise<void>;
  /** Sets the value from a write's reply. Reads that are still running are older, and are ignored. */
  set: (value: Value) => void;
  /** Sets the value to what is known and more of it. Reads that are still running replace it. */
  extend: (value: Value) => void;
  /** Empties it, for when the query changes. */
  forget: () => void;
}

/** Goes up at each change of user. Values of an earlier one are dropped, also those of reads that still run. */
let user = 0;

export function forgetRemotes() {
  user++;
  redraw();
}

const FIRST_RETRY_MS = 1000;

interface Options<Value> {
  /** Public data, which are kept when the user changes */
  isPublic?: boolean;
  /**
   * For what misleads when it is out of date, such as a balance: a failed update is tried again, ever more slowly. Not
   * for a first read, whose screen offers to load it again.
   */
  retries?: boolean;
  /** Called with each new value */
  follow?: (value: Value, before: Value) => void;
}

/** `remote(async () => (await api("GET /blacklist")).items, [])` */
export function remote<Value>(
  ask: () => Promise<Value>,
  empty: Value,
  { isPublic = false, retries = false, follow }: Options<Value> = {},
): Remote<Value> {
  const unread = () => ({
    user,
    value: empty,
    isRead: false,
    problem: "",
    asked: 0,
    answered: 0,
    reading: undefined as Promise<void> | undefined,
  });
  let state = unread();
  const now = () => {
    if (state.user !== user && !isPublic) state = unread();
    return state;
  };

  function take(then: typeof state, value: Value, answered: number) {
    const before = then.value;
    Object.assign(then, { value, isRead: true, problem: "", answered });
    if (then === now()) follow?.(value, before);
  }

  function readAnew(): Promise<void> {
    const reading = read(FIRST_RETRY_MS);
    now().reading = reading;
    return reading;
  }

  async function read(retryMs: number) {
    const then = now();
    const number = ++then.asked;
    try {
      const value = await ask();
      // Replies may overtake each other: an older one does not replace a newer one.
      if (number > then.answered) take(then, value, number);
    } catch (error) {
      if (number === then.asked) then.problem = statusMessage(error);
      if (retries && then.isRead) {
        const isStillLast = () => then === now() && number === then.asked;
        setTimeout(() => isStillLast() && read(retryMs * 2).catch(() => {}), retryMs);
      }
      throw error;
    } finally {
      if (number === then.asked) then.reading = undefined;
      redraw();
    }
  }

  return {
    get value() {
      return now().value;
    },
    get isRead() {
      return now().isRead;
    },
    get problem() {
      return now().problem;
    },
    read: readAnew,
    async readOnce() {
      const { isRead, reading } = now();
      if (!isRead) await (reading ?? readAnew());
    },
    set(value) {
      take(now(), value, ++now().asked);
      redraw();
    },
    extend(value) {
      take(now(), value, now().answered);
      redraw();
    },
    forget() {
      state = unread();
      redraw();
    },
  };
}

/** `readTogether` for the time after a write: it never fails, and what could not be read stays as it was. */
export const refresh: typeof readTogether = (...sources) => readTogether(...sources).catch(() => {});
