import { defineConfig } from "vitest/config";
import { readReplyShapes } from "./scripts/reply-shapes.ts";

export default defineConfig({
  define: { __DEMONSTRATION__: "false", __REPLY_SHAPES__: await readReplyShapes() },
  test: {
    include: ["{contract,rules,scripts,server,src}/**/*.test.ts"],
    globalSetup: "server/testing/database.ts",
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
});
