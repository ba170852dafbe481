import type { Id } from "../../contract/common";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { alipay } from "./alipay";

/**
 * `pending` also where the provider does not know yet, or where an attempt has failed and the payer may try again;
 * `failed` and `closed` only where no money can come any more: what was ordered is given up then.
 */
export type Outcome = "pending" | "paid" | "failed" | "closed";

interface Payable {
  id: Id<"payment">;
  amountCents: number;
}

/** What the server needs of a payment provider. */
interface PaymentProvider {
  name: string;
  /**
   * Makes the address of the page on which the user pays, without asking anybody: a transaction waits for it. The page
   * has to show the subject: whose payment it is. After `expiresAt` it must take no money. No two payments have the same
   * `providerOrderId`.
   */
  open: (
    payment: Payable & { subject: string; expiresAt: Date },
    /** Where the payer comes back to, and where the provider tells that he has paid */
    addresses: { back: string; notification: string },
  ) => { providerOrderId: string; paymentUrl: string };
  /** The payment's status at the provider. `chosen` comes from the stand-in's page: a real provider must ignore it. */
  outcome: (payment: Payable, chosen?: Outcome) => Promise<Outcome>;
}

const standIn: PaymentProvider = {
  name: "stand-in",
  open: ({ id }, { back }) => ({ providerOrderId: id, paymentUrl: back }),
  outcome: async (_payment, chosen = "pending") => chosen,
};

/** On a development server the page after the payment lets the user choose its outcome. */
export function paymentProvider({
  production,
  outside,
}: Pick<Settings, "production" | "outside">): PaymentProvider {
  if (!production) return standIn;
  if (outside.alipay) return alipay(outside.alipay);
  throw new Refusal("PAYMENT_UNAVAILABLE", "支付服务暂时不可用，请稍后重试", { status: 503 });
}
