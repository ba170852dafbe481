import { Ajv, type ErrorObject } from "ajv";
import type { FastifyInstance, FastifySchemaValidationError } from "fastify";
import { Refusal } from "./refusal";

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
  app.setValidatorCompiler(({ schema, httpPart }) =>
    (httpPart === "body" ? bodies : addresses).compile(schema as object),
  );
  app.setSchemaErrorFormatter((errors) => refusalOf(errors));
  app.addHook("preValidation", async (request) => {
    trimTexts(request.query);
    trimTexts(request.body);
  });
}

function refusalOf([error]: FastifySchemaValidationError[]) {
  const { keyword, params, parentSchema } = error as unknown as ErrorObject;
  const schema =
    keyword === "required"
      ? (parentSchema?.properties?.[params.missingProperty] ?? parentSchema)
      : parentSchema;
  return new Refusal(
    schema?.code ?? "INPUT_INVALID",
    schema?.message ?? "提交的内容不完整或格式不正确，请检查后重试",
    {
      status: 400,
    },
  );
}

/** Passwords count as typed. */
const untrimmed = new Set(["password", "newPassword", "currentPassword"]);

function trimTexts(value: unknown) {
  if (typeof value !== "object" || value === null) return;
  const members = value as Record<string, unknown>;
  for (const [name, member] of Object.entries(members)) {
    if (typeof member === "string") {
      if (!untrimmed.has(name)) members[name] = member.trim();
    } else trimTexts(member);
  }
}
