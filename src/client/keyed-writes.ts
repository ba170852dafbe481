import { randomHex } from "../common/random-hex";
import { readStored, readStoredJson, store } from "../common/storage";
import { showToast } from "../shell/toast";
import { api, type Sent } from "./api";
import { isGone, isRefusal, isTurnedAway, isUnanswered } from "./api-error";
import { dropSent, isSentAs, markSent } from "./form-drafts";
import { session } from "./session";
import { readAnew } from "./synchronise";

/*
 * Writes that create a record or move money carry a key. The app never sends one again by itself: when the answer
 * is lost, it asks the server what became of the key. While that is unknown the key is kept, also over a reload,
 * and the next press about the same thing uses it again, in whichever tab, even if it asks for something else: told
 * that 10 yuan have failed, people take 20 instead. The server carries out one of them and refuses the other.
 *
 * A server that cannot be asked about a key may answer 20 with the outcome of 10. There a key goes out only with what it
 * went out with first, and the user decides about anything else.
 */

export interface KeyedWrite {
  /** Names the operation: "withdraw", "acquire-task". */
  prefix: string;
  /** A host's own, which it may give again at any time */
  key?: string | undefined;
  /** First what it is about: the record, the wallet. Then what it asks for: the amount, the text. */
  scope: unknown[];
  /**
   * What the user has once it is done, where several ways lead there: a product, however it is paid. Any of them then
   * counts as a repetition of the other.
   */
  aim?: string;
  /** The version of the record that the user saw. */
  version?: number;
  /**
   * What the user calls it, for when its success is learned later: "报名", "置顶3小时". It is stored, so nothing private.
   * Null where there is nothing to tell: a payment that was only opened.
   */
  name?: string | null;
  /** The form that it sends, by its `data-draft`: emptied once this is carried out, whenever that is learned. */
  draft?: string | undefined;
  /** Run when its success is learned later: closes or empties what still shows it as waiting to be sent. */
  tidyUp?: () => void;
}

interface KeptWrite {
  key: string;
  /** Whether a host gave the key */
  isHosts?: boolean;
  /** The expected version */
  token: number;
  /** A fingerprint of what it asks for */
  wish: string;
  aim?: string | undefined;
  name: string | null;
  /** What was asked for first with this key, and may have been carried out in its place */
  instead?: Pick<KeptWrite, "wish" | "aim" | "name">;
  /** What was then asked for in vain */
  refused?: string | undefined;
  /** The others in doubt about the same thing, each with a key of its own */
  beside?: KeptWrite[];
  /** The user knows that this one may have been carried out, and wants others all the same. */
  isAccepted?: true;
  /** When it was sent last; once it is done, when the user was told */
  at: number;
  isDone?: true;
}

const running = new Map<string, { wish: string; result: Promise<unknown> }>();
/** Of the writes that run or are in doubt here */
const tidyUps = new Map<string, Pick<KeptWrite, "wish" | "aim"> & { run: () => void }>();

/** After this time no request is still on its way, and nobody repeats a press by mistake. */
const KEPT_MS = 600_000;
/** What was told less long ago, nobody has read yet. */
const READ_MS = 1000;
/** When to ask after a lost answer, while the control is still busy */
const ASK_AFTER_MS = [0, 300, 900, 1800, 3000];
const GIVE_UP_AFTER_MS = 8000;
/** When to ask again after the failure was shown; later questions go out with the poll for news */
const ASK_AGAIN_AFTER_MS = [3000, 10_000];

/** "withdraw-1766700000000-9f3a01c2" */
export function requestKey(prefix: string): string {
  return `${prefix}-${Date.now()}-${randomHex(4).replace(/^0+(?=.)/, "")}`;
}

/**
 * Sends a keyed write and gives its reply, the stored one if the answer was lost. Hence `send` returns the
 * request itself, with nothing chained to it. A second call for the same thing shares the outcome of the first.
 */
export function keyedWrite<Reply>(
  write: KeyedWrite,
  send: (idempotencyKey: string, expectedVersion: number) => Sent<Reply>,
): Promise<Reply> {
  const id = idOf(write);
  const wish = fingerprint(write.scope);
  const before = running.get(id);
  if (before?.wish === wish) return before.result as Promise<Reply>;

  const run = () => attempt(id, wish, write, send);
  // What becomes of the one before decides about the key.
  const result = before ? before.result.then(run, run) : run();
  const entry = { wish, result };
  running.set(id, entry);
  return result.finally(() => running.get(id) === entry && running.delete(id));
}

const idOf = ({ prefix, scope }: KeyedWrite) => `${owner()}:${prefix}:${fingerprint(scope.slice(0, 1))}`;

async function attempt<Reply>(
  id: string,
  wish: string,
  asked: KeyedWrite,
  send: (idempotencyKey: string, expectedVersion: number) => Sent<Reply>,
): Promise<Reply> {
  checkRepetition(asked);
  const { prefix, key: ownKey = requestKey(prefix), version = 0, aim, name = "操作", draft, tidyUp } = asked;
  const isHosts = asked.key !== undefined;
  const fresh: KeptWrite = { key: ownKey, isHosts, token: version, wish, aim, name, at: Date.now() };
  const earlier = keptWrites()[id];
  const write = earlier ? await follow(id, fresh, draft) : fresh;
  const { key, token, instead } = write;
  /** After a payment was opened in its place: if the key is used up, then by that, and nothing has been paid. */
  const isFirstAgain =
    earlier?.name === null && earlier.instead?.wish === wish && earlier.instead.name === name;
  keep(id, write);
  if (tidyUp) tidyUps.set(id, { wish, aim, run: tidyUp });
  // Another tab uploads the pictures of a form anew: it asks for other files, and is the same form.
  const isSameForm = draft !== undefined && isSentAs(draft, key);
  if (draft) markSent(draft, key);
  /** It may have waited, and a request goes out as whoever is signed in by then. */
  function sendAsOwner() {
    if (!id.startsWith(`${owner()}:`)) throw new Error("登录账号已切换，操作未提交");
    return send(key, token);
  }
  try {
    const reply = await sendAsOwner().catch(async (error) => {
      const stored = await storedReply<Reply>(key, error);
      // The stored reply may belong to the earlier write with this key. The repeated request carries nothing out: the
      // server gives it the reply only if it is its own.
      return instead ? sendAsOwner() : stored;
    });
    // Other tabs hear that it is done, and then that nobody need be asked about the next.
    keep(id, { ...write, instead: undefined, isDone: true });
    release(id, key);
    dropSent(key);
    return reply;
  } catch (error) {
    if (draft && instead && !isSameForm) markSent(draft, "");
    const isSentFirst = write === fresh && !isHosts;
    if (!isRefusal(error) && !(isSentFirst && isTurnedAway(error))) {
      askAgainSoon(settleDoubts);
    } else if (error.code === "IDEMPOTENCY_KEY_REUSED" && (instead ?? write).name && !isFirstAgain) {
      // An earlier press was carried out. This one asks for something else, or was worked out from its result.
      throw doneBefore(id, write);
    } else {
      release(id, key);
    }
    throw error;
  }
}

function doneBefore(id: string, write: KeptWrite) {
  const { instead } = write;
  markDone(id, write);
  void readAnew();
  return new Error(instead ? `刚才的${instead.name}已成功，请核对后再操作` : doneText([write]));
}

/** Gives what to send, so that it is not carried out unasked on top of what is in doubt about the same thing. */
async function follow(id: string, write: KeptWrite, draft?: string): Promise<KeptWrite> {
  const { wish, at, isHosts } = write;
  const inDoubt = writesAbout(id);
  const same = !isHosts && inDoubt.find((earlier) => earlier.wish === wish);
  // One yes to others beside it does not count for ever: it goes out again.
  let next = same ? { ...same, at, isAccepted: undefined } : write;
  for (const earlier of inDoubt) {
    const name = nameOf(earlier);
    // A host asks by its own key again. Anyone else may want the same once more after a while.
    const isAgain = earlier.key === next.key;
    const isClear = isAgain ? isHosts || !isOld(earlier) : earlier.isAccepted && earlier.wish !== wish;
    // Without a name, such as a payment that was only opened, it never stands in the way of another.
    if (!name || isClear) continue;

    // If nothing can be learned now, this one has been asked for in vain.
    if (!isAgain) keep(id, { ...earlier, refused: wish, at });
    const carriedOut = await wasCarriedOut(earlier.key);
    keep(id, earlier);
    if (carriedOut === undefined) {
      const doubt = `${isOld(earlier) ? "之前" : "刚才"}的${name}没有收到结果，可能已经成功`;
      // The window for a payment covers this page by now, and browsers then show no question.
      const canAsk = write.name !== null;
      if (canAsk && !confirm(`${doubt}。确定还要继续这次操作吗？`)) throw new Error("已取消，没有重复操作");
      if (isAgain) {
        release(id, earlier.key);
        next = write;
      } else keep(id, { ...earlier, isAccepted: true });
      if (!canAsk) throw new Error(`${doubt}，请核对后再操作`);
    } else if (!isAgain) {
      const instead = { wish: earlier.wish, aim: earlier.aim, name };
      const inItsPlace = { ...write, key: earlier.key, instead };
      // The server refuses the second of the two by itself, even if the first arrives only now. A host's key is not
      // handed on: asked for by it again, the other would pass for done. Nor does a host's write take another key.
      const takesKey = next === write && !isHosts && !earlier.isHosts;
      // Where the key has stood for two, only the server can tell which of them it was.
      if (carriedOut && !(takesKey && earlier.instead)) {
        // A form that was changed since stays whole.
        if (draft && !isSentAs(draft, earlier.key)) markSent(draft, "");
        throw doneBefore(id, inItsPlace);
      }
      if (takesKey) next = inItsPlace;
    }
  }
  return next;
}

/** Undefined where the server does not know this question. */
export async function wasCarriedOut(key: string): Promise<boolean | undefined> {
  try {
    return (await api("GET /writes/:key", { key })).carriedOut;
  } catch (error) {
    if (isGone(error)) return undefined;
    throw error;
  }
}

export function askAgainSoon(ask: () => unknown) {
  for (const ms of ASK_AGAIN_AFTER_MS) setTimeout(ask, ms);
}

/**
 * The user saw this very write fail, and may have missed the toast that took that back. It asks by itself; call it
 * before where a new window would cover the question.
 */
export function checkRepetition(write: KeyedWrite) {
  const id = idOf(write);
  const earlier = keptWrites()[id];
  if (!earlier?.isDone) return;
  const { scope, aim, key } = write;
  const wish = fingerprint(scope);
  const isSame = [earlier.wish, earlier.refused].includes(wish) || (aim !== undefined && aim === earlier.aim);
  // Nobody reads that fast: he was told that the other had failed, and means this one in its place.
  if (!isSame && key === undefined && Date.now() - earlier.at < READ_MS)
    throw doneBefore(id, { ...earlier, wish, aim, instead: earlier });
  if (isSame && !isOld(earlier) && !confirm(`刚才的${earlier.name}已成功。确定要再操作一次吗？`)) {
    throw new Error("已取消，没有重复操作");
  }
  release(id, earlier.key);
}

/** After a reload its screen has come back, and waits for word of it as before. */
export function tidyUpLater(write: KeyedWrite & Required<Pick<KeyedWrite, "tidyUp">>) {
  const id = idOf(write);
  if (keptWrites()[id]?.isDone) write.tidyUp();
  else tidyUps.set(id, { wish: fingerprint(write.scope), aim: write.aim, run: write.tidyUp });
}

/** A press that was told as failed here may be repeated with success in another tab: what still offers it closes. */
export function followOtherTabs() {
  addEventListener("storage", ({ key, newValue }) => {
    if (key !== KEPT_KEY || !newValue) return;
    const writes: typeof kept = JSON.parse(newValue);
    for (const [id, { wish, aim }] of [...tidyUps]) {
      const write = writes[id];
      if (!write?.isDone || (write.wish !== wish && (aim === undefined || write.aim !== aim))) continue;
      tidyUp(id);
    }
  });
}

export function storedReply<Reply>(key: string, failure: unknown): Promise<Reply> {
  return findOut(failure, async () => {
    const { carriedOut, reply } = await api("GET /writes/:key", { key });
    return carriedOut && { outcome: reply as Reply };
  });
}

/**
 * After a lost answer, `ask` looks a few times for what became of the write: false while nothing shows it. The
 * questions overlap, so that one that hangs does not hold up the next.
 */
export function findOut<Outcome>(
  failure: unknown,
  ask: () => Promise<false | { outcome: Outcome }>,
): Promise<Outcome> {
  if (!isUnanswered(failure)) return Promise.reject(failure);
  return new Promise((resolve, reject) => {
    let isKnown = false;
    const questions = ASK_AFTER_MS.map(async (ms) => {
      await new Promise((wake) => setTimeout(wake, ms));
      const found = !isKnown && (await ask());
      if (!found) return;
      isKnown = true;
      resolve(found.outcome);
    });
    const giveUp = () => reject(failure);
    void Promise.allSettled(questions).then(giveUp);
    setTimeout(giveUp, GIVE_UP_AFTER_MS);
  });
}

/**
 * Asks what became of the writes that were told as failed, or of the one with this key, and tells of those that were
 * not. Never fails.
 */
export async function settleDoubts(key?: string) {
  const user = owner();
  const done: KeptWrite[] = [];
  const questions = Object.entries(keptWrites()).map(async ([id, write]) => {
    if (!id.startsWith(`${user}:`) || running.has(id) || (key && key !== write.key)) return;
    // Another tab has told it. What was asked for in vain after it stays as it is.
    if (write.isDone && !write.refused && tidyUps.has(id)) {
      tidyUp(id);
      void readAnew();
    }
    const isLastChance = isOld(write);
    const isNews = !write.isDone && (await api("GET /writes/:key", { key: write.key })).carriedOut;
    // Nothing is told if the user has pressed again, as that press gets its own answer, if another tab has told it, or if
    // he has signed out or is not looking.
    const { at, isDone } = keptWrites()[id] ?? {};
    if (at !== write.at || isDone !== write.isDone || owner() !== user || document.hidden) return;
    if (isNews && write.name) {
      markDone(id, write, nameOf(write));
      done.push(write);
      showToast(doneText(done), { ms: 5000 });
    } else if ((isNews && !write.instead) || isLastChance) {
      release(id, write.key);
    }
  });
  await Promise.allSettled(questions);
  if (done.length > 0) void readAnew();
}

/** Where two were sent with one key, only the user can see which of them was carried out. */
function doneText(writes: KeptWrite[]) {
  const isClear = writes.every(({ instead }) => !instead);
  const names = [...new Set(writes.map(nameOf))].join("、");
  return `${writes.some(isOld) ? "之前" : "刚才"}的${names}已成功，${isClear ? "无需重复操作" : "请核对后再操作"}`;
}

const nameOf = ({ name, instead }: KeptWrite) =>
  [...new Set([instead?.name, name])].filter(Boolean).join("或");

const isOld = ({ at }: KeptWrite) => Date.now() - at > KEPT_MS;
const owner = () => session()?.user.id ?? "anonymous";

function markDone(id: string, { instead, ...write }: KeptWrite, name = (instead ?? write).name) {
  const refused = instead ? write.wish : write.refused;
  keep(id, { ...write, ...instead, name, refused, at: Date.now(), isDone: true });
  dropSent(write.key);
  // If an earlier write was carried out in its place, the form still holds what was not: it stays open, unless both
  // would have led to the same.
  if (!instead || (write.aim !== undefined && write.aim === instead.aim)) tidyUp(id);
  tidyUps.delete(id);
}

function tidyUp(id: string) {
  const waiting = tidyUps.get(id);
  // Forgotten first: it may read a screen that asks about writes in doubt again.
  tidyUps.delete(id);
  waiting?.run();
}

function writesAbout(id: string): KeptWrite[] {
  const { [id]: last } = keptWrites();
  if (!last) return [];
  const { beside = [], ...write } = last;
  return [write, ...beside];
}

const othersAbout = (id: string, key: string) => writesAbout(id).filter((write) => write.key !== key);

function keep(id: string, write: KeptWrite) {
  save({ ...keptWrites(), [id]: { ...write, beside: othersAbout(id, write.key) } });
}

/** Another tab may have sent another meanwhile. */
function release(id: string, key: string) {
  const [next, ...beside] = othersAbout(id, key);
  const { [id]: _, ...others } = keptWrites();
  tidyUps.delete(id);
  save(next ? { ...others, [id]: { ...next, beside } } : others);
}

const KEPT_KEY = "kvl.pending-critical-writes.v1";
/** The server remembers a key for as long. */
const REMEMBERED_MS = 7 * 86_400_000;
let kept: Record<string, KeptWrite> = {};
/** The text that was read or stored last */
let known: string | null | undefined;

/** All tabs have the same, so it is read anew. Where the browser stores nothing, it lasts as long as the page. */
function keptWrites(): typeof kept {
  const stored = readStored(KEPT_KEY);
  if (stored === known) return kept;
  known = stored;
  // Earlier releases kept them for each tab, and neither name nor time nor wish.
  const both = { ...Object(readStoredJson(KEPT_KEY)), ...Object(readStoredJson(KEPT_KEY, "sessionStorage")) };
  const defaults = { name: "操作", wish: "", at: 0 };
  const writes = Object.entries<KeptWrite>(both).filter(
    ([, write]) => write?.key && !(write.at < Date.now() - REMEMBERED_MS),
  );
  kept = Object.fromEntries(writes.map(([id, write]) => [presentId(id), { ...defaults, ...write }]));
  return kept;
}

/** Earlier releases gave these two other prefixes. Not found again, what is in doubt would be paid twice. */
const presentId = (id: string) =>
  id.replace(":task-boost:", ":task-boosts:").replace(":schedule-plan-add:", ":schedule-plan-save:");

function save(writes: typeof kept) {
  kept = writes;
  const text = JSON.stringify(kept);
  store(KEPT_KEY, text);
  known = readStored(KEPT_KEY);
  // The room for all tabs may be full, and that for one is another.
  store(KEPT_KEY, known === text ? null : text, "sessionStorage");
}

/** Names, identity numbers and pictures may be part of a scope: none of them is stored. */
function fingerprint(scope: unknown[]): string {
  const text = JSON.stringify(scope);
  let [a, b] = [0x811c9dc5, 0x01000193];
  for (let i = 0; i < text.length; i++) {
    a = Math.imul(a ^ text.charCodeAt(i), 0x01000193);
    b = Math.imul(b ^ text.charCodeAt(i), 0x85ebca6b);
  }
  return `${text.length}:${(a >>> 0).toString(16)}${(b >>> 0).toString(16)}`;
}
