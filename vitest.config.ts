import { defineConfig } from "vitest/config";
import { readReplyShapes } from "./scripts/reply-shapes.ts";

/** From version 25 on, Node.js has a `localStorage` of its own, which stands in the way of the page's. */
const noOwnStorage = "--no-experimental-webstorage";

export default defineConfig({
  define: { __DEMONSTRATION__: "false", __REPLY_SHAPES__: await readReplyShapes() },
  test: {
    include: ["{contract,rules,scripts,server,src}/**/*.test.ts"],
    execArgv: process.allowedNodeEnvironmentFlags.has(noOwnStorage) ? [noOwnStorage] : [],
    globalSetup: "server/testing/database.ts",
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
});
