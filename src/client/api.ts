import type { Blanks, Body, Method, Query, Reply } from "../../contract/endpoint";
import type { Endpoints, Route } from "../../contract/routes";
import { type Switch, switches } from "../../rules/switches";
import { randomHex } from "../common/random-hex";
import { followServerClock } from "../common/server-time";
import { readStored, store } from "../common/storage";
import { ApiError, errorOf, isForeignPage, isGone } from "./api-error";
import { simulate } from "./demonstration";
import { passwordProof } from "./password-proof";
import { fetchWithProgress, type OnProgress } from "./progress";
import { isReplyTo, supplementOf, wholeReply } from "./replies";
import { trustedApiBase, unreachableText } from "./server-address";
import { afterPasswordChange, askForPassword, replaceRefused, session } from "./session";

export const apiBase = trustedApiBase(location.href, import.meta.env.VITE_API_BASE);
const serverRoot = apiBase.slice(0, -"/api/v1".length);

export type ReplyOf<R extends Route> = Reply<Endpoints[R]>;
export type QueryOf<R extends Route> = Query<Endpoints[R]>;

/** What a caller may add to a request */
interface Extras {
  onProgress?: OnProgress | undefined;
  /** Called for error replies too */
  onHeaders?: ((headers: Headers) => void) | undefined;
  /** It only goes along with what the user does: where it needs the password, it fails and does not ask. */
  isAside?: boolean | undefined;
  /** What the server itself tells: for whoever works out the rest of it. */
  isPlain?: boolean | undefined;
}

interface Handling extends Extras {
  /** A reply 204 is an empty text. To the app itself, every read has something to say. */
  takesNoContent?: boolean;
}

/** What a request is made of: a value for each blank of its route, its query and its body. */
type Request<R extends Route> = Record<Blanks<R>, string | number> & {
  query?: { [Name in keyof Query<Endpoints[R]>]: Query<Endpoints[R]>[Name] | undefined };
} & Extras &
  (Body<Endpoints[R]> extends undefined ? unknown : { body: Body<Endpoints[R]> });

declare const isUntouched: unique symbol;

/** A request's promise as `api` gives it: what it resolves with is the server's reply itself. */
export type Sent<Reply> = Promise<Reply> & { readonly [isUntouched]: true };

/** Sends one request and gives its reply: `api("POST /applications/:id/cancel", { id, body })`. */
export function api<R extends Route>(
  route: R,
  ...[request]: object extends Request<R> ? [Request<R>?] : [Request<R>]
): Sent<ReplyOf<R>> {
  const {
    query = {},
    body,
    onProgress,
    onHeaders,
    isAside,
    isPlain,
    ...blanks
  } = (request ?? {}) as Extras & {
    query?: object;
    body?: unknown;
    [blank: string]: unknown;
  };
  const [method, pattern] = route.split(" ") as [Method, string];
  const path = pattern.replace(/:(\w+)/g, (_blank, name) => encodeURIComponent(String(blanks[name])));
  const search = String(
    new URLSearchParams(
      // An array becomes a repeated parameter.
      Object.entries(query).flatMap(([name, value = []]) => [value].flat().map((one) => [name, one])),
    ),
  );
  const sending = send(
    search ? `${path}?${search}` : path,
    { method, body },
    { onProgress, onHeaders, isAside, takesNoContent: method !== "GET" },
  );
  return (__DEMONSTRATION__ ? sending : whole(route, sending, { ...blanks, query, body }, isPlain)) as Sent<
    ReplyOf<R>
  >;
}

/** Makes the reply whole, whatever the server leaves out. */
async function whole(
  route: Route,
  sending: Promise<unknown>,
  asked: object,
  isPlain = false,
): Promise<unknown> {
  const workOut = isPlain ? undefined : supplementOf(route);
  const isRead = route.startsWith("GET ");
  let sent: unknown;
  try {
    sent = await sending;
  } catch (error) {
    // Only the server itself words an error: a proxy's 404 tells nothing of what the server knows. A refused write stays
    // refused.
    const reply = isRead && isGone(error) && (await workOut?.(wholeReply(route, {}), undefined, asked));
    if (reply) return reply;
    throw error;
  }
  // 204
  if (sent === "") sent = {};
  if (!isReplyTo(route, sent)) throw new ApiError(unreachableText(apiBase), "NETWORK_ERROR");
  const reply = wholeReply(route, sent);
  try {
    return (await workOut?.(reply, sent, asked)) ?? reply;
  } catch (error) {
    if (isRead || !(error instanceof ApiError)) throw error;
    // The write was carried out. What has been refused is only the read after it.
    throw new ApiError(error.message, "NETWORK_ERROR");
  }
}

export interface RequestOptions {
  /** Hosts write it in small letters too. */
  method?: string;
  /** A text counts as JSON already. */
  body?: unknown;
  headers?: Record<string, string>;
}

/** A request by its bare address, as host pages send it. The app itself names routes. */
export async function send(
  path: string,
  { method: given = "GET", body, headers }: RequestOptions = {},
  handling: Handling = {},
): Promise<unknown> {
  const method = given.toUpperCase();
  if (__DEMONSTRATION__) return simulate(method, path, typeof body === "string" ? JSON.parse(body) : body);
  // Read before the first `await`: the request is sent in the name of the user who asked, even if he signs out
  // meanwhile.
  const sender = session();
  // A read goes out at once, however long the script that asked for it goes on.
  if (method === "POST") await checkSwitch(path, body);
  const token = sender?.token;
  const proof = token && passwordProof();
  const { response, payload } = await reach(
    apiBase + path,
    {
      method,
      headers: {
        Accept: "application/json",
        "X-Device-Id": deviceId,
        ...(body !== undefined && { "Content-Type": "application/json" }),
        ...headers,
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(proof && { "X-Password-Proof": proof }),
      },
      ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
    },
    handling,
  );
  handling.onHeaders?.(response.headers);
  if (response.ok) return payload;

  const { code = "HTTP_ERROR", message = `请求失败（${response.status}）` } = errorOf(payload);
  if (response.status === 401 && path !== "/auth/password/change") await afterPasswordChange();
  if (response.status === 401 && replaceRefused(sender, errorOf(payload).message))
    return send(path, { method, body, ...(headers && { headers }) }, handling);
  if (code === "SIGN_IN_AGAIN" && !handling.isAside) {
    // Whoever has signed in meanwhile would confirm it as his own.
    const isOwn = session()?.user.id === sender?.user.id;
    if (isOwn && (await askForPassword(errorOf(payload).details?.operation ?? "")))
      return send(path, { method, body, ...(headers && { headers }) }, handling);
    throw new ApiError("已取消，操作未提交", code, response.status, payload);
  }
  throw new ApiError(message, code, response.status, payload);
}

export async function checkHealth() {
  if (__DEMONSTRATION__) return;
  const { response } = await reach(`${serverRoot}/health`, { headers: { Accept: "application/json" } });
  if (!response.ok) throw new Error("健康检查失败");
}

const PATIENCE_MS = 30_000;
/** The upload speed of a poor mobile connection: a large body gets a longer timeout. */
const SLOWEST_BYTES_PER_MS = 15;

/** Whether the last request was answered by a server in working order */
export let isServerUp = true;

/** `fetch` with a timeout. A reply that breaks off, comes too late or is not the server's is a `NETWORK_ERROR`. */
async function reach(
  address: string,
  request: RequestInit & { body?: string },
  { onProgress, takesNoContent = false }: Handling = {},
) {
  const sentAt = Date.now();
  const giveUp = new AbortController();
  const timer = setTimeout(
    () => giveUp.abort(),
    PATIENCE_MS + (request.body?.length ?? 0) / SLOWEST_BYTES_PER_MS,
  );
  try {
    const limited = { ...request, signal: giveUp.signal };
    const response = await (onProgress
      ? fetchWithProgress(address, limited, onProgress)
      : fetch(address, limited));
    followServerClock(response.headers.get("Date"), sentAt);
    const text = await response.text();
    const isNoContent = takesNoContent && response.status === 204;
    if (isForeignPage(response) || (response.ok && !text && !isNoContent))
      throw new Error("not the server's reply");
    isServerUp = response.status < 500;
    const isJson = !isNoContent && response.headers.get("Content-Type")?.includes("application/json");
    return { response, payload: (isJson ? JSON.parse(text) : text) as unknown };
  } catch {
    isServerUp = false;
    const message = giveUp.signal.aborted ? "网络超时，请检查网络后重试" : unreachableText(address);
    throw new ApiError(message, "NETWORK_ERROR");
  } finally {
    clearTimeout(timer);
  }
}

const DEVICE_KEY = "kvl.device.id";
const deviceId = readDeviceId();

function readDeviceId(): string {
  const known = readStored(DEVICE_KEY);
  if (known && /^[\w.:-]{16,200}$/.test(known)) return known;
  // Old browsers have no UUIDs, and others only over https.
  const made = `web-${crypto.randomUUID?.() ?? randomHex(16)}`;
  store(DEVICE_KEY, made);
  return made;
}

type SystemConfig = ReplyOf<"GET /system/config">;
let lastConfig: SystemConfig | null = null;

/** The public configuration. Asked for without a token, it is told to whoever has lost his session, too. */
export async function readSystemConfig(): Promise<SystemConfig | null> {
  if (__DEMONSTRATION__) return null;
  const route = "GET /system/config";
  const { response, payload } = await reach(`${apiBase}/system/config`, {
    headers: { Accept: "application/json" },
  });
  if (!response.ok || !isReplyTo(route, payload))
    throw new ApiError(unreachableText(apiBase), "NETWORK_ERROR");
  lastConfig = wholeReply(route, payload) as SystemConfig;
  return lastConfig;
}

/** What the platform has switched off is refused here, before anything is sent. */
async function checkSwitch(path: string, body: unknown) {
  const name = switchOf(path, body);
  if (!name) return;
  const config = await readSystemConfig().catch(() => lastConfig);
  if (config?.settings[name] !== false) return;
  const { code, message } = switches[name];
  throw new ApiError(message, code, 503, { error: { code, message } });
}

function switchOf(path: string, body: unknown): Switch | null {
  if (path === "/auth/register") return "registrationEnabled";
  if (path === "/auth/sms/send" || path === "/auth/sms/verify") {
    return (body as { purpose?: string } | undefined)?.purpose === "register" ? "registrationEnabled" : null;
  }
  if (path === "/tasks") return "taskPublishingEnabled";
  if (path === "/wallet/withdrawals") return "withdrawalsEnabled";
  return /^\/support\/tickets(\/[^/]+\/messages)?$/.test(path) ? "supportEnabled" : null;
}
