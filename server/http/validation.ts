import { Ajv, type ErrorObject } from "ajv";
import type { FastifyInstance, FastifySchemaValidationError } from "fastify";
import { isPlainAscii, withoutInvisible } from "../../rules/visible-text";
import { inTurnIfLong, restIfLong } from "../base/long-texts";
import { invalid, Refusal } from "../base/refusal";

const options = {
  useDefaults: true,
  verbose: true,
  strict: false,
  // Lengths count UTF-16 units, as the app's fields do.
  unicode: false,
  logger: false as const,
  // A schema may say with `message` and `code` how to refuse a value that does not fit it.
  keywords: ["message", "code"],
};
const bodies = new Ajv(options);
const addresses = new Ajv({ ...options, coerceTypes: "array" });

/** Checks every request against its endpoint's schemas and refuses in words that the user understands. */
export function checkRequests(app: FastifyInstance) {
  app.addContentTypeParser("application/json", { parseAs: "buffer" }, (_request: unknown, bytes: Buffer) =>
    inTurnIfLong(bytes, async () => {
      await restIfLong(bytes);
      const text = bytes.toString();
      await restIfLong(text);
      const body = bodyOf(text);
      await restIfLong(text);
      return body;
    }),
  );
  app.setValidatorCompiler(({ schema, httpPart }) =>
    (httpPart === "body" ? bodies : addresses).compile(schema as object),
  );
  app.setSchemaErrorFormatter((errors) => refusalOf(errors));
  app.addHook("preValidation", async (request) => {
    cleanTexts(request.params);
    cleanTexts(request.query);
    cleanTexts(request.body);
  });
}

const tooLarge = () => new Refusal("BODY_TOO_LARGE", "提交的内容过大");
const unreadable = () => invalid("提交的内容无法识别");

function bodyOf(text: string): unknown {
  // Some writes of the app come without a body but with its content type.
  if (text === "") return {};
  if (hasTooManyValues(text)) throw tooLarge();
  try {
    return JSON.parse(text);
  } catch {
    throw unreadable();
  }
}

/** Room for ten thousand approvals at once. Millions fit into a body, and would halt the process for seconds. */
const MOST_VALUES = 32_000;

/** Estimated before parsing, by counting commas and brackets, those inside strings included. */
function hasTooManyValues(text: string): boolean {
  let count = 0;
  for (const mark of ",[{") {
    for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) {
      if (++count > MOST_VALUES) return true;
    }
  }
  return false;
}

/** A union reports an error for each variant: the one with a message of its own is the one to show. */
function refusalOf(errors: FastifySchemaValidationError[]) {
  const schemas = (errors as unknown as ErrorObject[]).map(brokenSchema);
  const { code = "INPUT_INVALID", message = "提交的内容不完整或格式不正确，请检查后重试" } =
    schemas.find((schema) => schema?.message) ?? {};
  return new Refusal(code, message, code === "NOT_FOUND" ? {} : { status: 400 });
}

function brokenSchema({ keyword, params, parentSchema }: ErrorObject) {
  if (keyword !== "required") return parentSchema;
  return parentSchema?.properties?.[params.missingProperty] ?? parentSchema;
}

/** Passwords count as typed. */
const untrimmed = new Set(["password", "newPassword", "currentPassword"]);

/** Far more than any schema has. */
const MOST_LEVELS = 20;

/** Several times the longest form. Cleaning megabytes, only to find them too long, would halt the process. */
const MOST_CLEANED_CHARACTERS = 200_000;

function cleanTexts(whole: unknown) {
  let cleanedCharacters = 0;

  function cleaned(text: string) {
    if (isPlainAscii(text)) return text;
    cleanedCharacters += text.length;
    if (cleanedCharacters > MOST_CLEANED_CHARACTERS) throw tooLarge();
    return withoutInvisible(text);
  }

  function cleanMembers(value: unknown, level: number) {
    if (typeof value !== "object" || value === null) return;
    if (level > MOST_LEVELS) throw unreadable();
    const members = value as Record<string, unknown>;
    for (const [name, member] of Object.entries(members)) {
      // Names of members are checked too, because a product's metadata is stored with whatever names it has.
      if (cleaned(name) !== name) throw unreadable();
      if (typeof member !== "string") cleanMembers(member, level + 1);
      else if (level > 0 || !untrimmed.has(name)) members[name] = cleaned(member).trim();
    }
  }

  cleanMembers(whole, 0);
}
