/**
 * Whether the server may run on a version of Node.js, as `engines` in `package.json` says. A stranger's JSON can run code
 * on 26 before 26.15.1. Nightly and other trial versions are refused: none tells which fixes it has.
 */
export function isFit(version) {
  const [major, minor, patch] = version.split(".").map(Number);
  const release = major * 1e6 + minor * 1e3 + patch;
  if (major === 20) return release >= 20_019_000;
  return (release >= 22_012_000 && major < 26) || release >= 26_015_001;
}
