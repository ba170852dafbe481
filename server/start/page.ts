import { createReadStream, existsSync } from "node:fs";
import { relative, resolve } from "node:path";
import staticFiles from "@fastify/static";
import type { FastifyInstance } from "fastify";
import { FRAMES } from "../outside/page";

/** The built app, where there is one: the page stands at the server's root. */
export async function pageFiles(app: FastifyInstance) {
  const root = resolve("dist");
  if (!existsSync(root)) return;
  // A site that names its operator is no preview, and its title does not say so (`vite.config.ts`).
  const page = app.settings.company ? "public.html" : "index.html";
  app.addHook("onRequest", async (_request, reply) => {
    reply.headers({
      // Markup that ever got past the escaping could still run nothing.
      "Content-Security-Policy": `script-src 'self'; object-src 'none'; base-uri 'none'; ${FRAMES}`,
      // A site that has opened the app in a window cannot lead it elsewhere. Windows of payments stay in reach.
      "Cross-Origin-Opener-Policy": "same-origin-allow-popups",
      Vary: "Accept-Encoding",
    });
  });
  await app.register(staticFiles, {
    root,
    index: false,
    preCompressed: true,
    cacheControl: false,
    setHeaders: (reply, path) => reply.header("Cache-Control", cachingOf(relative(root, path))),
  });
  // Invitation links lead to the second address.
  for (const path of ["/", "/register"]) app.get(path, (_request, reply) => reply.sendFile(page));
  // The file's name has no extension, so the type has to be named here.
  app.get("/build-info", (_request, reply) =>
    reply
      .type("application/json")
      .header("Cache-Control", "no-cache")
      .send(createReadStream(`${root}/build-info`)),
  );
}

function cachingOf(file: string) {
  // The names of these files contain a hash of their content, so they never change.
  if (file.startsWith("assets")) return "public, max-age=31536000, immutable";
  // Stored records name these pictures, so that their names have to stay.
  if (file.endsWith(".svg")) return "public, max-age=86400";
  return "no-cache";
}
