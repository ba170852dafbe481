import { defineConfig } from "vitest/config";

export default defineConfig({
  define: { __DEMONSTRATION__: "false" },
  test: {
    include: ["{contract,rules,scripts,server,src}/**/*.test.ts"],
    globalSetup: "server/testing/database.ts",
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
});
