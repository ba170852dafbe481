import { platform } from "../backend/platform";

/** The user's account of a kind as the server last told, with the name by which it is shown. */
export function payoutAccount(type: "wechat" | "alipay") {
  const binding = platform.bindings.find((row) => row.type === type);
  return { ...binding, name: binding?.nickname || binding?.accountMasked || "未绑定" };
}
