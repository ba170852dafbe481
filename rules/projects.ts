/** Two project names are the same when they differ only in blanks, letter case or full-width forms. */
export function projectKey(name: string): string {
  return name.normalize("NFKC").replace(/\s+/g, "").toLowerCase();
}
