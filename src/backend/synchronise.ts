import type { ReadOwnUser } from "../../contract/account";
import { syncApplications } from "../marketplace/applications";
import { syncPublicTasks } from "../marketplace/tasks";
import { notify } from "../shell/toast";
import { ApiError, api, serverRoot, statusMessage, syncSystemSettings } from "./api";
import { syncHomeConfiguration, syncPlatformState } from "./platform";
import { saveSession, session } from "./session";
import { showAuth } from "./sign-in-gate";

let running: Promise<void> | null = null;

/** Reads everything anew. While one synchronisation runs, further calls wait for it. */
export function syncAll(): Promise<void> {
  running ??= readAll()
    .catch((error) => {
      if (!session()) showAuth(statusMessage(error));
      else if (!(error instanceof ApiError && error.status === 401)) notify(statusMessage(error));
    })
    .finally(() => {
      running = null;
    });
  return running;
}

async function readAll() {
  await checkHealth();
  await Promise.all([
    syncSystemSettings(),
    syncPublicTasks(),
    ...(session() ? [syncOwnUser(), syncApplications(), syncPlatformState()] : [syncHomeConfiguration()]),
  ]);
}

async function checkHealth() {
  if (__DEMONSTRATION__) return;
  const health = await fetch(`${serverRoot}/health`, { headers: { Accept: "application/json" } });
  if (!health.ok) throw new Error("健康检查失败");
}

async function syncOwnUser() {
  const { user } = await api<typeof ReadOwnUser>("/auth/me");
  const current = session();
  if (current) saveSession({ ...current, user });
}
