import { defineConfig } from "@playwright/test";
import { findChromium } from "./scripts/chromium.mjs";

const port = process.env.JOURNEY_PORT || 3190;
const address = `http://127.0.0.1:${port}`;

export default defineConfig({
  testDir: "tests",
  testMatch: "*.test.ts",
  outputDir: "test-results/journeys",
  // A whole server with a new database of sample data. Its log holds the codes that people would get by SMS.
  webServer: {
    command:
      "rm -rf test-results/journey-data && mkdir -p test-results && exec node --import tsx server/main.ts > test-results/server.log 2>&1",
    env: {
      PORT: String(port),
      DATA_DIR: "test-results/journey-data",
      PROCESSES: "2",
      TRUST_PROXY: "127.0.0.1",
      // A shell in which the real server has run still holds its settings.
      NODE_ENV: "",
      ENCRYPTION_KEY: "",
      DIGEST_KEY: "",
      PUBLIC_URL: "",
      COMPANY: "",
      ICP_NUMBER: "",
    },
    url: `${address}/health`,
    gracefulShutdown: { signal: "SIGTERM", timeout: 5000 },
    timeout: 60_000,
  },
  globalTeardown: "./tests/helpers/books.ts",
  fullyParallel: true,
  workers: 4,
  // Journeys take seconds, and much longer where the machine is busy with something else.
  timeout: 90_000,
  expect: { timeout: 15_000 },
  reporter: [["list"], ["json", { outputFile: "test-results/journeys.json" }]],
  use: {
    baseURL: address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    locale: "zh-CN",
    timezoneId: "Asia/Shanghai",
    screenshot: "only-on-failure",
    launchOptions: { executablePath: findChromium() },
  },
});
