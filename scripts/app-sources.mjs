/** The files and folders that the app is built from. */
export const appSources = [
  "contract",
  "index.html",
  "package-lock.json",
  "public",
  "rules",
  "scripts/finish-build.ts",
  "scripts/reply-shapes.ts",
  "server/starting-data",
  "src",
  "vite.config.ts",
];
