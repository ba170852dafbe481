import type { Blanks, Body, Query, Reply } from "../../contract/endpoint";
import type { Endpoints, Route } from "../../contract/routes";

/*
 * Other servers, and older ones than the app, say less than ours: replies are made whole where they arrive, so that no
 * screen has to ask what is there. `scripts/reply-shapes.ts` tells how a member gets its default.
 */

type Json = Record<string, unknown>;
/** Gives what was sent itself where nothing is missing in it. */
type Fill = (sent: unknown) => unknown;

interface Shape {
  members: Map<string, Fill>;
  /** By what else a member may be called, its name; "" is the whole record */
  others: Map<string, string>;
  /** A record of which nothing was sent, as a text, because each needs lists of its own; and the members in it */
  empty: string;
  needed: string[];
}

/** Whether an answer is the server's at all: a gateway's `{"code":403,"msg":"…"}` has no member of the reply. */
export function isReplyTo(route: Route, sent: unknown): boolean {
  if (!isRecord(sent)) return false;
  const shape = shapeOfReply(route);
  const { members, others } = shape;
  const names = namesIn(sent, shape);
  if (names.some((name) => members.has(name) || others.has(name))) return true;
  const isRead = route.startsWith("GET ");
  if (members.size === 0 && !isRead) return !("code" in sent || "error" in sent);
  // A list may be left out where it is empty. To a write, `{}` and `{ ok: true }` say that it is done.
  return isRead ? names.length === 0 && members.has("items") : names.every((name) => sent[name] === true);
}

/** The reply with all that the app reads in it. Of what was sent nothing is lost. */
export const wholeReply = (route: Route, sent: unknown) => filled(shapeOfReply(route), sent);

const shapes = new Map<string, Shape>();

const shapeOfReply = (route: Route) => shapeOf(__REPLY_SHAPES__.replies[route] ?? "");

function shapeOf(words: string): Shape {
  let shape = shapes.get(words);
  if (!shape) {
    shape = { members: new Map(), others: new Map(), empty: "", needed: [] };
    for (const word of words.match(/\S+/g) ?? []) addMember(shape, word);
    const empty: Json = {};
    for (const [name, fill] of shape.members) empty[name] = fill(undefined);
    shape.empty = JSON.stringify(empty);
    shape.needed = Object.keys(JSON.parse(shape.empty));
    shapes.set(words, shape);
  }
  return shape;
}

function addMember({ members, others }: Shape, word: string) {
  const [, names = "", wraps = "", kind = "", usual = ""] =
    /^([\w|]+)([?*-]*)([@#!=~]?)(.*)$/.exec(word) ?? [];
  const [name = "", ...otherNames] = names.split("|");
  members.set(name, fillOf(wraps, kind, usual));
  for (const other of [otherSpelling(name), ...otherNames]) if (other !== name) others.set(other, name);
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
    const missing = wraps[0] === "?" ? null : undefined;
    return (sent) => (sent === undefined ? missing : sent === null ? null : fill(sent));
  }
  if (kind === "@") return (sent) => filled(shapeOf(__REPLY_SHAPES__.shapes[Number(usual)] ?? ""), sent);
  if (kind === "#") return (sent) => (typeof sent === "number" ? sent : numberIn(sent, Number(usual)));
  if (kind === "!") return (sent) => Boolean(sent ?? usual);
  if (kind === "~") return (sent) => sent;
  return (sent) => (typeof sent === "string" ? sent : typeof sent === "number" ? String(sent) : usual);
}

function numberIn(sent: unknown, usual: number): number {
  const number = typeof sent === "string" && sent.trim() ? Number(sent) : Number.NaN;
  return Number.isFinite(number) ? number : usual;
}

function filledList(sent: unknown[], fill: Fill): unknown[] {
  const whole = sent.map(fill);
  return whole.some((item, at) => item !== sent[at]) ? whole : sent;
}

function filled(shape: Shape, sent: unknown): Json {
  if (!isRecord(sent)) return JSON.parse(shape.empty);
  const changed: Json = {};
  for (const name of namesIn(sent, shape)) {
    const member = shape.members.has(name) ? name : shape.others.get(name);
    if (member === undefined || (member !== name && sent[member] !== undefined)) continue;
    const value = name ? sent[name] : sent;
    const full = shape.members.get(member)?.(value);
    if (full !== value || member !== name) changed[member] = full;
  }
  const isWhole = Object.keys(changed).length === 0 && shape.needed.every((name) => name in sent);
  return isWhole ? sent : { ...JSON.parse(shape.empty), ...sent, ...changed };
}

/** "" stands for the record itself, where that may be its own only member. */
const namesIn = (sent: Json, { others }: Shape) =>
  others.has("") && "id" in sent ? ["", ...Object.keys(sent)] : Object.keys(sent);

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
