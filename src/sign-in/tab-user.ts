import { session } from "../client/session";
import { readStored, store } from "../common/storage";
import { showToast } from "../shell/toast";

const KEY = "kvl.tab-user.v1";

/**
 * On a shared tablet another may have signed in in the next tab: reloaded, this one shows his account, with his wallet.
 * Called at the start and after each sign-in.
 */
export function followTabUser({ hasJustSignedIn = false } = {}) {
  const user = session()?.user;
  if (!user) return;
  const before = readStored(KEY, "sessionStorage");
  store(KEY, user.id, "sessionStorage");
  if (hasJustSignedIn || !before || before === user.id) return;
  showToast(`这台设备已换成「${user.displayName}」登录，现在显示的是该账号的内容`, { ms: 8000 });
}
