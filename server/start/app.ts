import { randomUUID } from "node:crypto";
import compress from "@fastify/compress";
import cors from "@fastify/cors";
import rateLimit from "@fastify/rate-limit";
import { sql } from "drizzle-orm";
import Fastify, {
  type FastifyError,
  type FastifyInstance,
  type FastifyReply,
  type FastifyRequest,
} from "fastify";
import { networkOf } from "../base/network-address";
import { outageOf, tellOutage } from "../base/outages";
import { notFound, Refusal, rateLimited } from "../base/refusal";
import type { Settings } from "../base/settings";
import type { Database } from "../database/connection";
import { withoutValues } from "../database/faults";
import { checkAccess } from "../http/access";
import { crowdedNetwork, tooOften } from "../http/attempts";
import { counted, keepLines } from "../http/own-line";
import { checkRequests } from "../http/validation";
import { FRAMES, sendPage } from "../outside/page";
import { folderStorage } from "../outside/storage";
import * as routes from "../routes";
import { pageFiles } from "./page";

const MEGABYTE = 1_000_000;

export async function buildApp(db: Database, settings: Settings, logger = false): Promise<FastifyInstance> {
  const app = Fastify({
    bodyLimit: 3 * MEGABYTE,
    // Closes idle connections, and requests that take longer than the largest video needs.
    connectionTimeout: 60_000,
    requestTimeout: 600_000,
    trustProxy: settings.trustProxy,
    logger: logger && { level: "warn" },
    routerOptions: { maxParamLength: 200 },
    // Unique over all processes, so that a reported request id finds one line in the logs.
    genReqId: () => randomUUID(),
    frameworkErrors: replyToError,
  });
  app.decorate("db", db);
  app.decorate("settings", settings);
  app.decorate("storage", folderStorage(settings));
  app.setErrorHandler(replyToError);
  app.setNotFoundHandler(() => {
    throw nowhere;
  });
  // A page of a hundred tasks is five times smaller on its way to a phone. Requests are not unpacked: whoever
  // makes the server read forty megabytes has to send them.
  await app.register(compress, { encodings: ["gzip"], threshold: 4096, globalDecompression: false });
  await app.register(cors, {
    origin: "*",
    methods: ["GET", "POST", "PUT", "PATCH", "DELETE"],
    exposedHeaders: [
      "Date",
      "X-Request-Id",
      "X-RateLimit-Limit",
      "X-RateLimit-Remaining",
      "Retry-After",
      "Content-Disposition",
    ],
    maxAge: 86_400,
  });
  app.addHook("onRequest", async (request, reply) => {
    reply.headers({ "X-Request-Id": request.id, ...protection });
    // Else its body would be read and parsed first, outside every limit.
    if (request.is404) throw nowhere;
  });
  app.get("/health", async () => {
    await db.execute(sql`SELECT 1`).catch(() => {
      throw new Refusal("DATABASE_UNAVAILABLE", "服务暂时不可用，请稍后重试", { status: 503 });
    });
    return { status: "ok" };
  });
  await app.register(api, { prefix: "/api/v1" });
  await app.register(pageFiles);
  return app;
}

const nowhere = notFound("接口不存在");

const protection = {
  "Content-Security-Policy": FRAMES,
  "Referrer-Policy": "same-origin",
  "X-Content-Type-Options": "nosniff",
};

async function api(app: FastifyInstance) {
  // Payees and phone numbers must not stay in a browser's cache after the sign-out. Files set their own rule.
  app.addHook("onRequest", async (_request, reply) => void reply.header("Cache-Control", "no-store"));
  checkAccess(app);
  keepLines(app);
  checkRequests(app);
  await app.register(rateLimit, {
    timeWindow: "1 minute",
    max: (request) => (request.user ? 1200 : 3000),
    keyGenerator: ({ user, ip }) => (user ? counted(user) : networkOf(ip)),
    errorResponseBuilder: ({ user }, { ttl }) => {
      const seconds = Math.ceil(ttl / 1000);
      const refusal = user ? tooOften : crowdedNetwork("访问");
      return rateLimited(refusal(seconds), seconds);
    },
  });
  for (const part of Object.values(routes)) await app.register(part);
}

const faulty = new Refusal("INTERNAL_ERROR", "服务暂时不可用，请稍后重试", { status: 500 });

function replyToError(error: FastifyError | Refusal, request: FastifyRequest, reply: FastifyReply) {
  const refusal = error instanceof Refusal ? error : refusalOf(error);
  if (!refusal) tellRequestFault(error, request);
  const { code, message, details, status } = refusal ?? faulty;
  if (code === "RATE_LIMITED") {
    reply.header("Retry-After", (details as { retryAfterSeconds: number }).retryAfterSeconds);
  }
  reply.status(status);
  // The app asks for JSON. Only the browser itself asks for a page, as on the way back from paying.
  if (request.headers.accept?.includes("text/html")) {
    const text = `${message}。如刚完成支付或授权，请返回榕帆集查看结果`;
    return sendPage(reply, ["页面暂时无法打开", text]);
  }
  return reply.send({ error: { code, message, details } });
}

function tellRequestFault(error: Error, { log, method, url, user }: FastifyRequest) {
  const outage = outageOf(error);
  if (outage) return tellOutage(outage);
  // Without its query, which may hold what somebody searched for.
  const path = url.split("?", 1)[0];
  log.error({ method, path, user: user?.publicId, err: withoutValues(error) }, "request failed");
}

/** What the framework itself refuses before a route is reached, and ids that no record can have. */
function refusalOf(error: FastifyError): Refusal | null {
  if (error.code === "FST_ERR_CTP_BODY_TOO_LARGE") return new Refusal("BODY_TOO_LARGE", "提交的内容过大");
  // PostgreSQL cannot read it as an id, so no record has it.
  if ((error.cause as { code?: unknown } | undefined)?.code === "22P02") return notFound();
  if (error.statusCode && error.statusCode < 500) {
    return new Refusal("INPUT_INVALID", "提交的内容无法识别", { status: error.statusCode });
  }
  return null;
}
