import { switches } from "../../rules/switches";

/** Why a request failed, in the server's own words where it had any. */
export class ApiError extends Error {
  readonly code: string;
  readonly status: number | undefined;
  readonly payload: unknown;

  constructor(message: string, code: string, status?: number, payload?: unknown) {
    super(message);
    this.code = code;
    this.status = status;
    this.payload = payload;
  }
}

/**
 * The server has definitely refused the request. After any other failure a write may have been carried out: a
 * proxy's 502 can hide a success, and 401 and 429 are answered before the idempotency key is looked up.
 */
export function isRefusal(error: unknown): error is ApiError {
  if (!(error instanceof ApiError) || error.code === "HTTP_ERROR") return false;
  const { status = 0 } = error;
  return status >= 400 && status < 500 && status !== 401 && status !== 429;
}

/** Turned away before anything was looked up: this very request has carried out nothing, an earlier one may have. */
export const isTurnedAway = (error: unknown): error is ApiError =>
  error instanceof ApiError &&
  (error.status === 401 || error.status === 429
    ? error.code !== "HTTP_ERROR"
    : Object.values(switches).some(({ code }) => code === error.code));

/** What was asked for is no more, or not for this user. */
export const isGone = (error: unknown) => isRefusal(error) && error.status === 404;

/** The answer was lost or is a server error, so the outcome of a write is unknown. */
export function isUnanswered(error: unknown): boolean {
  if (!(error instanceof ApiError)) return false;
  const { code, status = 0 } = error;
  return code === "NETWORK_ERROR" || code === "INTERNAL_ERROR" || (code === "HTTP_ERROR" && status >= 500);
}

interface ErrorReply {
  code?: string;
  message?: string;
  details?: { operation?: string; retryAfterSeconds?: number };
}

export function errorOf(payload: unknown): ErrorReply {
  return (payload as { error?: ErrorReply } | null)?.error ?? {};
}

/** A firewall, a gateway or a hotel's sign-in may answer in the server's place and say that all is well. */
export const isForeignPage = ({ ok, headers }: Response) =>
  ok && Boolean(headers.get("Content-Type")?.includes("text/html"));
