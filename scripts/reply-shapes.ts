import { runnerImport } from "vite";

/**
 * What the members of each reply are while a server leaves them out, made from `contract/` for the build's constants. A
 * text is "", a count 0, a list [], what may be null is null. `untold` in the member's schema says otherwise, and `orElse`
 * names where else it may be: "requiredCount", "publisher.displayName", or "" for the reply itself. Our own server fills
 * in none of it: there a `default` would get into requests, and cover a member that it forgets.
 *
 * One word a member: "title", "totalSlots#", "version#1", "locked!", "orderNo=------", "status:active", "createdAt%",
 * "steps*", "approvedAt?%", "rating-#", "appeal?@12" (its members are `shapes[12]`), "totalSlots|requiredCount#",
 * "checks+@3" (a record of such by name).
 */
export interface ReplyShapes {
  replies: Record<string, string>;
  shapes: string[];
}

/** As much of a schema as is read here */
interface Schema {
  type?: string;
  const?: unknown;
  enum?: unknown[];
  anyOf?: Schema[];
  minLength?: number;
  items?: Schema | Schema[];
  properties?: Record<string, Schema>;
  patternProperties?: Record<string, Schema>;
  required?: string[];
  untold?: unknown;
  default?: unknown;
  orElse?: string[];
  holds?: "time" | "code";
  /** Never made up: a price, which somebody would save as 0 or take for free. */
  staysEmpty?: boolean;
}

/** The contract is imported by a server of Vite's own: the build's settings are read without one. */
export async function readReplyShapes(): Promise<ReplyShapes> {
  const path = "/scripts/reply-shapes.ts";
  const { module } = await runnerImport<typeof import("./reply-shapes.ts")>(path, { configFile: false });
  return module.replyShapes();
}

export function replyShapes(): ReplyShapes {
  type Domain = Record<string, { route?: string; reply?: Schema }>;
  const domains = import.meta.glob<Domain>("../contract/**/*.ts", { eager: true });
  const shapes: string[] = [];

  function wordsOf({ properties = {}, required = [] }: Schema, isWrite = false): string {
    const words = Object.entries(properties).map(([name, schema]) => {
      const shape = shapeOf(schema);
      // What a write has made is told by the server, or found where it is listed. No id is empty.
      const isUnknown = !shape.startsWith("?") && ((isWrite && schema.properties) || schema.minLength);
      const isOptional = isUnknown || schema.staysEmpty || !required.includes(name);
      return `${[name, ...(schema.orElse ?? [])].join("|")}${isOptional ? "-" : ""}${shape}`;
    });
    return words.join(" ");
  }

  function shapeOf(schema: Schema): string {
    const { type, anyOf, items, enum: choices } = schema;
    const usual =
      schema.untold ??
      schema.default ??
      schema.const ??
      (typeof choices?.[0] === "number" ? choices[0] : undefined);
    if (anyOf) {
      const values = anyOf.filter((one) => one.type !== "null");
      const isNullable = values.length < anyOf.length;
      const [value] = values;
      return (isNullable ? "?" : "") + (value && values.length === 1 ? shapeOf(value) : "~");
    }
    if (type === "array") return `*${items && !Array.isArray(items) ? shapeOf(items) : "~"}`;
    const [each] = Object.values(schema.patternProperties ?? {});
    if (each && shapeOf(each) !== "~") return `+${shapeOf(each)}`;
    if (type === "object") {
      const words = wordsOf(schema);
      if (!shapes.includes(words)) shapes.push(words);
      return `@${shapes.indexOf(words)}`;
    }
    if (type === "integer" || type === "number" || typeof usual === "number") return `#${usual || ""}`;
    if (type === "boolean" || typeof usual === "boolean") return usual ? "!1" : "!";
    if (type !== "string" && !choices && usual === undefined) return "~";
    if (/\s/.test(String(usual ?? ""))) throw new Error(`It may hold no space: ${usual}`);
    if (schema.holds === "time") return "%";
    // Other servers may write these in capital letters.
    const words = choices ?? (schema.const === undefined ? [] : [schema.const]);
    if (schema.holds === "code" || (words.length > 0 && words.every(isInSmallLetters)))
      return `:${usual ?? ""}`;
    return usual ? `=${usual}` : "";
  }

  const isInSmallLetters = (word: unknown) => String(word) === String(word).toLowerCase();

  const endpoints = Object.values(domains).flatMap((domain) => Object.values(domain));
  const replies = endpoints.flatMap(({ route, reply }) => {
    const isWrite = !route?.startsWith("GET ");
    // A write whose reply may lack all of its members is told as done by any reply.
    return route && reply && !(isWrite && !reply.required?.length) ? [[route, wordsOf(reply, isWrite)]] : [];
  });
  return { replies: Object.fromEntries(replies), shapes };
}
