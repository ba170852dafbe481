import type { Blanks, Body, Query, Reply } from "../../contract/endpoint";
import type { Endpoints, Route } from "../../contract/routes";

/*
 * Other servers, and older ones than the app, say less than ours: replies are made whole where they arrive, so that no
 * screen has to ask what is there. `scripts/reply-shapes.ts` tells how a member gets its default.
 */

type Json = Record<string, unknown>;
/** Gives what was sent itself where nothing is missing in it. */
type Fill = (sent: unknown) => unknown;

interface Member {
  name: string;
  /** Where else it may be, as paths: "" is the whole record. */
  others: string[][];
  fill: Fill;
}

interface Shape {
  members: Member[];
  /** A record of which nothing was sent, as a text, because each needs lists of its own; and the members in it */
  empty: string;
  needed: string[];
}

/** Whether an answer is the server's at all: a gateway's `{"code":403,"msg":"…"}` has no member of the reply. */
export function isReplyTo(route: Route, sent: unknown): boolean {
  if (!isRecord(sent)) return false;
  const { members } = shapeOfReply(route);
  // A gateway may call its words `message`, and its nothing `data`.
  const isTold = (member: Member) => {
    const told = found(sent, member);
    if (told === undefined || told instanceof Object) return told !== undefined;
    const value = member.fill(told);
    return value !== null && !isRecord(value);
  };
  if (members.some(isTold)) return true;
  const names = Object.keys(sent);
  // A list may be left out where it is empty.
  if (route.startsWith("GET ")) return names.length === 0 && members[0]?.name === "items";
  // A server words as it likes that a write is done: `{}`, `{ ok: true }`, or with the record under another name.
  const saysNo = (name: string) =>
    /^(code|msg)$|^err/.test(name) ||
    (name === "status" && /^(-?\d|err|fail)/i.test(String(sent.status))) ||
    // These two say that the write was no repetition.
    (sent[name] === false && !/^(replayed|duplicated)$/.test(name));
  const saysYes = (name: string) => name === "id" || sent[name] === true || isRecord(sent[name]);
  return !names.some(saysNo) && (members.length * names.length === 0 || names.some(saysYes));
}

/** The reply with all that the app reads in it. Of what was sent nothing is lost. */
export const wholeReply = (route: Route, sent: unknown) => filled(shapeOfReply(route), sent);

const table = __REPLY_SHAPES__;
const shapes = new Map<string, Shape>();

const shapeOfReply = (route: Route) => shapeOf(table.replies[route] ?? "");

function shapeOf(words: string): Shape {
  let shape = shapes.get(words);
  if (!shape) {
    const members = words.split(" ").filter(Boolean).map(memberOf);
    const empty = JSON.stringify(
      Object.fromEntries(members.map(({ name, fill }) => [name, fill(undefined)])),
    );
    shape = { members, empty, needed: Object.keys(JSON.parse(empty)) };
    shapes.set(words, shape);
  }
  return shape;
}

function memberOf(word: string): Member {
  const [, names = "", wraps = "", kind = "", usual = ""] =
    /^([\w|.]+)([?*+-]*)([@#!=~:%]?)(.*)$/.exec(word) ?? [];
  const [name = "", ...others] = names.split("|");
  const paths = [otherSpelling(name), ...others].filter((path) => path !== name);
  return { name, others: paths.map((path) => path.split(".")), fill: fillOf(wraps, kind, usual) };
}

/** `case_no` for `caseNo`, and the other way round */
const otherSpelling = (name: string) =>
  name.includes("_")
    ? name.replace(/_(\w)/g, (_, letter) => letter.toUpperCase())
    : name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

function fillOf(wraps: string, kind: string, usual: string): Fill {
  if (wraps) {
    const fill = fillOf(wraps.slice(1), kind, usual);
    if (wraps[0] === "*") return (sent) => (Array.isArray(sent) ? filledList(sent, fill) : []);
    if (wraps[0] === "+")
      return (sent) =>
        Object.fromEntries(
          Object.entries(isRecord(sent) ? sent : {}).map(([name, value]) => [name, fill(value)]),
        );
    const missing = wraps[0] === "?" ? null : undefined;
    // Screens ask whether an optional member is there: to them, null would be.
    const none = wraps.startsWith("-?") ? null : missing;
    // What is no time is as good as missing.
    const full = (sent: unknown) => (kind === "%" ? fill(sent) || none : fill(sent));
    return (sent) => (sent === undefined ? missing : sent === null ? none : full(sent));
  }
  if (kind === "@") {
    const words = table.shapes[Number(usual)] ?? "";
    // What may hold anything, such as the details of an audit, may also be a text or a list.
    return (sent) => (words || !sent ? filled(shapeOf(words), sent) : sent);
  }
  if (kind === "#") return (sent) => (typeof sent === "number" ? sent : numberIn(sent, Number(usual)));
  // "false" is no yes.
  if (kind === "!") return (sent) => Boolean(typeof sent === "string" ? usual : (sent ?? usual));
  if (kind === "~") return (sent) => sent;
  if (kind === "%") return timeIn;
  const textIn = (sent: unknown) =>
    typeof sent === "number" ? String(sent) : typeof sent === "string" && sent;
  if (kind === ":") return (sent) => (textIn(sent) || usual).trim().toLowerCase();
  return (sent) => textIn(sent) || usual;
}

/** Others tell it in milliseconds, or in another zone. */
function timeIn(sent: unknown): string {
  const time = new Date(Number(sent) || String(sent || ""));
  return Number.isNaN(time.getTime()) ? "" : time.toISOString();
}

function numberIn(sent: unknown, usual: number): number {
  const number = typeof sent === "string" && sent.trim() ? Number(sent) : Number.NaN;
  return Number.isFinite(number) ? number : usual;
}

function filledList(sent: unknown[], fill: Fill): unknown[] {
  const whole = sent.map(fill);
  return whole.some((item, at) => item !== sent[at]) ? whole : sent;
}

function filled({ members, empty, needed }: Shape, sent: unknown): Json {
  if (!isRecord(sent)) return JSON.parse(empty);
  const changed: Json = {};
  for (const member of members) {
    const value = found(sent, member);
    const full = value === undefined ? value : member.fill(value);
    if (full !== sent[member.name]) changed[member.name] = full;
  }
  const isWhole = Object.keys(changed).length === 0 && needed.every((name) => name in sent);
  return isWhole ? sent : { ...JSON.parse(empty), ...sent, ...changed };
}

function found(record: Json, { name, others }: Member): unknown {
  let value = record[name];
  for (const [first, ...further] of others) {
    if (value !== undefined && value !== null) break;
    let other = first ? record[first] : record.id === undefined ? undefined : record;
    for (const part of further) other = isRecord(other) ? other[part] : undefined;
    value = other ?? value;
  }
  return value;
}

/**
 * `known(["open", "closed"], "open")`: what a state counts as, also one that only another server has. For the
 * `basic-server.ts` of an area.
 */
export const known =
  <Word extends string>(words: readonly Word[], other: Word) =>
  (told: string | null | undefined): Word =>
    words.find((word) => word === told) ?? other;

const isRecord = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** What was asked: the blanks of its route, its query and its body */
export type Asked<R extends Route> = Record<Blanks<R>, string | number> & {
  query: { [Name in keyof Query<Endpoints[R]>]?: Query<Endpoints[R]>[Name] | undefined };
  body: Body<Endpoints[R]>;
};

/**
 * Works out what a basic server does not count, list or tell. `sent` is the reply as it came, by which such a server is
 * known; it is undefined where the server does not know what to read, and then `reply` is an empty one. Whoever finds
 * that the server is none of these gives undefined: what was sent then stands, and a 404 is one.
 */
type Supplement<R extends Route> = (
  reply: Reply<Endpoints[R]>,
  sent: Partial<Reply<Endpoints[R]>> | undefined,
  asked: Asked<R>,
) => Reply<Endpoints[R]> | undefined | Promise<Reply<Endpoints[R]> | undefined>;

type AnySupplement = (reply: unknown, sent: unknown, asked: object) => unknown;

const supplements = new Map<string, AnySupplement>();

/** `supplement({ "GET /its/:route"(reply, sent, asked) {…} })`, in the `basic-server.ts` of an area */
export function supplement(byRoute: { [R in Route]?: Supplement<R> }) {
  for (const [route, workOut] of Object.entries(byRoute)) supplements.set(route, workOut as AnySupplement);
}

export const supplementOf = (route: Route) => supplements.get(route);

/** What a write has made, where its reply does not name it. */
export function madeAmong<Item>(items: Item[], isIt: (item: Item) => boolean): Item {
  const made = items.find(isIt);
  if (!made) throw new Error("操作未生效，请重试");
  return made;
}
