/** Refuses a request with a sentence that the user sees as it stands. Anything else thrown is a bug. */
export class Refusal extends Error {
  readonly code: string;
  readonly status: number;
  readonly details: unknown;
  readonly keepsChanges: boolean;

  constructor(
    code: string,
    message: string,
    { status = statusOf[code] ?? 409, details, keepsChanges = false }: RefusalOptions = {},
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
    this.keepsChanges = keepsChanges;
  }
}

interface RefusalOptions {
  status?: number;
  details?: unknown;
  /** Commits the transaction despite the refusal: a wrong password must be counted. */
  keepsChanges?: boolean;
}

/** Codes that are not a conflict with the record's state. */
const statusOf: Record<string, number> = {
  INPUT_INVALID: 400,
  AMOUNT_INVALID: 400,
  UNAUTHORIZED: 401,
  FORBIDDEN: 403,
  REAL_NAME_REQUIRED: 403,
  ACCOUNT_DISABLED: 403,
  NOT_FOUND: 404,
  GONE: 410,
  BODY_TOO_LARGE: 413,
  RATE_LIMITED: 429,
};

export const notFound = (message = "记录不存在或已被移除") => new Refusal("NOT_FOUND", message);
export const invalid = (message: string) => new Refusal("INPUT_INVALID", message);
export const conflict = (message: string) => new Refusal("STATE_CONFLICT", message);
export const rateLimited = (message: string, retryAfterSeconds: number) =>
  new Refusal("RATE_LIMITED", message, { details: { retryAfterSeconds } });
