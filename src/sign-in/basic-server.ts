import { supplement } from "../client/replies";

supplement({
  "POST /auth/password/prove"(_reply, sent) {
    // To such a server, only a new sign-in proves it.
    if (!sent) throw new Error("请重新登录后再操作");
    return undefined;
  },
});
