import type { Blanks, Body, Query, Reply } from "../../contract/endpoint";
import type { Endpoints, Route } from "../../contract/routes";

/*
 * Other servers, and older ones than the app, say less than ours: replies are made whole where they arrive, so that no
 * screen has to ask what is there. `scripts/reply-shapes.ts` tells how a member gets its default.
 */

interface Member {
  name: string;
  /** What else it may be called; "" is the whole record. */
  others: string[];
  /** Gives what was sent itself where nothing is missing in it. */
  fill: (sent: unknown) => unknown;
}
type Json = Record<string, unknown>;

/** Whether an answer is the server's at all: a gateway's `{"code":403,"msg":"…"}` has no member of the reply. */
export function isReplyTo(route: Route, sent: unknown): boolean {
  if (!isRecord(sent)) return false;
  const members = replyMembers(route);
  if (members.some((member) => found(sent, member) !== undefined)) return true;
  const isRead = route.startsWith("GET ");
  if (members.length === 0 && !isRead) return !("code" in sent || "error" in sent);
  // A list may be left out where it is empty. To a write, `{}` and `{ ok: true }` say that it is done.
  return isRead
    ? Object.keys(sent).length === 0 && members[0]?.name === "items"
    : Object.values(sent).every((value) => value === true);
}

/** The reply with all that the app reads in it. Of what was sent nothing is lost. */
export const wholeReply = (route: Route, sent: unknown) => filled(replyMembers(route), sent);

const read = new Map<string, Member[]>();

const replyMembers = (route: Route) => membersOf(__REPLY_SHAPES__.replies[route] ?? "");

function membersOf(words: string): Member[] {
  let members = read.get(words);
  if (!members) {
    members = words.split(" ").filter(Boolean).map(memberOf);
    read.set(words, members);
  }
  return members;
}

function memberOf(word: string): Member {
  const [, names = "", wraps = "", kind = "", usual = ""] =
    /^([\w|]+)([?*-]*)([@#!=~]?)(.*)$/.exec(word) ?? [];
  const [name = "", ...others] = names.split("|");
  return { name, others: [otherSpelling(name), ...others], fill: fillOf(wraps, kind, usual) };
}

/** `case_no` for `caseNo`, and the other way round */
const otherSpelling = (name: string) =>
  name.includes("_")
    ? name.replace(/_(\w)/g, (_, letter) => letter.toUpperCase())
    : name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

function fillOf(wraps: string, kind: string, usual: string): Member["fill"] {
  if (wraps) {
    const fill = fillOf(wraps.slice(1), kind, usual);
    if (wraps[0] === "*") return (sent) => (Array.isArray(sent) ? filledList(sent, fill) : []);
    const missing = wraps[0] === "?" ? null : undefined;
    return (sent) => (sent === undefined ? missing : sent === null ? null : fill(sent));
  }
  if (kind === "@") return (sent) => filled(membersOf(__REPLY_SHAPES__.shapes[Number(usual)] ?? ""), sent);
  if (kind === "#") return (sent) => (typeof sent === "number" ? sent : numberIn(sent, Number(usual)));
  // "false" is no yes.
  if (kind === "!") return (sent) => Boolean(typeof sent === "string" ? usual : (sent ?? usual));
  if (kind === "~") return (sent) => sent;
  return (sent) => (typeof sent === "string" ? sent : typeof sent === "number" ? String(sent) : usual);
}

function numberIn(sent: unknown, usual: number): number {
  const number = typeof sent === "string" && sent.trim() ? Number(sent) : Number.NaN;
  return Number.isFinite(number) ? number : usual;
}

function filledList(sent: unknown[], fill: Member["fill"]): unknown[] {
  const whole = sent.map(fill);
  return whole.some((item, at) => item !== sent[at]) ? whole : sent;
}

function filled(members: Member[], sent: unknown): Json {
  const record = isRecord(sent) ? sent : {};
  let whole = record;
  for (const member of members) {
    const value = record[member.name];
    const full = member.fill(value === undefined ? found(record, member) : value);
    if (full === value) continue;
    if (whole === record) whole = { ...record };
    whole[member.name] = full;
  }
  return whole;
}

function found(record: Json, { name, others }: Member): unknown {
  if (record[name] !== undefined) return record[name];
  const other = others.find((one) => (one ? record[one] : record.id) !== undefined);
  return other === "" ? record : other && record[other];
}

const isRecord = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** What was asked: the blanks of its route, its query and its body */
export type Asked<R extends Route> = Record<Blanks<R>, string | number> & {
  query: { [Name in keyof Query<Endpoints[R]>]?: Query<Endpoints[R]>[Name] | undefined };
  body: Body<Endpoints[R]>;
};

/**
 * Works out what a basic server does not count, list or tell. `sent` is the reply as it came, by which such a server is
 * known; it is undefined where the server does not know the endpoint, and then `reply` is an empty one. Whoever finds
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
