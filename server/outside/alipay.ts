/*
 * Builds signed payment addresses for Alipay and asks it how a payment has ended. Requests are
 * signed with the app's private key, and an answer is believed only if its signature fits Alipay's
 * public key. Both open and outcome derive the order number from the payment id in the same way,
 * so nothing has to be remembered between them.
 */
import { sign, verify } from "node:crypto";
import { chinaSecond } from "../../rules/china-time";
import { centsOfYuanText, plainYuan } from "../../rules/money";
import { clock } from "../base/clock";
import { ServiceFault } from "../base/outages";
import type { OutsideAccounts } from "../base/outside-settings";
import { askService, readAnswer, refusedBy } from "./ask";

const NAME = "Alipay";
const GATEWAY = "https://openapi.alipay.com/gateway.do";

interface Payable {
  id: string;
  amountCents: number;
}

/**
 * Every field is optional, as the answer comes from outside and a refusal carries only some of
 * them.
 */
interface Trade {
  code?: string;
  sub_code?: string;
  out_trade_no?: string;
  total_amount?: string;
  trade_status?: string;
}

/** A trade that was paid and then wholly refunded is closed, too: whoever has credited it must not ask again. */
const outcomes: Partial<Record<string, "pending" | "paid" | "closed">> = {
  WAIT_BUYER_PAY: "pending",
  TRADE_SUCCESS: "paid",
  TRADE_FINISHED: "paid",
  TRADE_CLOSED: "closed",
};

/** Payments on Alipay's page for phones (手机网站支付). */
export function alipay({ appId, privateKey, publicKey }: NonNullable<OutsideAccounts["alipay"]>) {
  function signedAddress(method: string, content: object, addresses: Record<string, string> = {}) {
    const fields = new URLSearchParams({
      app_id: appId,
      method,
      charset: "utf-8",
      sign_type: "RSA2",
      timestamp: chinaSecond(clock.now()),
      version: "1.0",
      biz_content: JSON.stringify(content),
      ...addresses,
    });
    // Alipay's signature covers the pairs in order of their names and before URL encoding. The
    // sign itself is appended afterwards, since it cannot cover itself; the encoding happens only
    // when the address is put together.
    fields.sort();
    const text = [...fields].map(([name, value]) => `${name}=${value}`).join("&");
    fields.append("sign", sign("sha256", Buffer.from(text), privateKey).toString("base64"));
    return `${GATEWAY}?${fields}`;
  }

  /** The signature covers the letters as they came, so exactly these are read. */
  function signedPart(answer: string): Trade {
    // Cuts the raw JSON of the query's response out of the answer without parsing it. The s flag
    // lets the match run over line breaks.
    const [, part = "", signature] =
      /"alipay_trade_query_response":(\{.*\}),.*"sign":"([^"]+)"/s.exec(answer) ?? [];
    if (!signature) {
      // A refusal of the request itself has none. Its code tells the operator which setting is wrong.
      const [refusal] = Object.values(readAnswer<Record<string, Trade>>(NAME, answer));
      throw refusedBy(NAME, refusal?.sub_code);
    }
    // The part is parsed only after its signature has been checked over the same characters.
    if (verify("sha256", Buffer.from(part), publicKey, Buffer.from(signature, "base64")))
      return readAnswer<Trade>(NAME, part);
    throw new ServiceFault(NAME, "an answer that was not signed with the key of ALIPAY_PUBLIC_KEY");
  }

  return {
    name: "alipay",

    // Sends nothing to Alipay: the address is signed here, and the payer's browser opens it.
    open(
      { id, amountCents, subject, expiresAt }: Payable & { subject: string; expiresAt: Date },
      { back, notification }: { back: string; notification: string },
    ) {
      // Characters that Alipay does not take in a subject are replaced, so "A/B=C" becomes
      // "AxBxC".
      const content = {
        out_trade_no: numberOf(id),
        total_amount: plainYuan(amountCents),
        subject: subject.replace(/[*/=&]/g, "x"),
        product_code: "QUICK_WAP_WAY",
        time_expire: chinaSecond(expiresAt),
        quit_url: back,
      };
      const addresses = { return_url: back, notify_url: notification };
      return {
        providerOrderId: content.out_trade_no,
        paymentUrl: signedAddress("alipay.trade.wap.pay", content, addresses),
      };
    },

    async outcome({ id, amountCents }: Payable) {
      // An id "ab-12" is "ab12" at Alipay, just as open has sent it.
      const number = numberOf(id);
      const address = signedAddress("alipay.trade.query", { out_trade_no: number });
      const trade = signedPart(String(await askService(NAME, address)));
      // There is none before the payer has confirmed it.
      if (trade.sub_code === "ACQ.TRADE_NOT_EXIST") return "pending";
      if (trade.code !== "10000") throw refusedBy(NAME, trade.sub_code);
      // The signature shows who answered, not what about, so the order number and the sum have to
      // match as well before the status counts.
      if (trade.out_trade_no !== number || centsOfYuanText(`${trade.total_amount}`) !== amountCents)
        throw new ServiceFault(NAME, `another order or sum than that of ${number}`);
      const outcome = outcomes[`${trade.trade_status}`];
      // A status that is not in the table is raised as an error and not taken for pending or
      // closed.
      if (!outcome) throw refusedBy(NAME, trade.trade_status);
      return outcome;
    },
  };
}

/** Order numbers have no hyphens there. */
const numberOf = (id: string) => id.replaceAll("-", "");
