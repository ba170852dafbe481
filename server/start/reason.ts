import { CannotStart } from "../base/cannot-start";
import { withoutValues } from "../database/faults";

const isFull = "The disk of DATA_DIR or of the database is full: free some space.";
const isLocked = "The server's user cannot write to DATA_DIR: let him, or set another.";

/** By the code of the system's or the database's error */
const waysOut: Record<string, string> = {
  ENOSPC: isFull,
  EDQUOT: isFull,
  53100: isFull,
  EACCES: isLocked,
  EPERM: isLocked,
  EROFS: isLocked,
  42501: "The user in DATABASE_URL may not create tables or extensions: let him own the database.",
};

/** Why the server does not start: a sentence for whoever runs it, or a bug with its place in the code. */
export function reasonOf(error: unknown) {
  if (error instanceof CannotStart) return error.message;
  const { code = "", syscall, message } = ((error as Error).cause ?? error) as NodeJS.ErrnoException;
  // A folder that cannot be made on a read-only disk is said not to exist.
  const wayOut = waysOut[code] ?? (syscall === "mkdir" && isLocked);
  return wayOut ? `${wayOut} (${message})` : withoutValues(error);
}
