import { bindings } from "../client/payout-bindings";

/** The user's account of a kind as the server last told, with the name by which it is shown. */
export function payoutAccount(type: "wechat" | "alipay") {
  const binding = bindings.value.find((row) => row.type === type);
  return { ...binding, name: binding?.nickname || binding?.accountMasked || "未绑定" };
}
