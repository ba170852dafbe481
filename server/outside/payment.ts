import type { Id } from "../../contract/common";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";

/**
 * `pending` also where the provider does not know yet, or where an attempt has failed and the payer may try again;
 * `failed` and `closed` only where no money can come any more: what was ordered is given up then.
 */
export type Outcome = "pending" | "paid" | "failed" | "closed";

interface Order {
  id: Id<"payment">;
  amountCents: number;
}

/** What the server needs of a payment provider. */
interface PaymentProvider {
  name: string;
  /**
   * Opens an order there, and gives the page on which the user pays it. The page has to show the subject: whose it is.
   * After `expiresAt` it must take no money: the server asks for the outcome by itself once, five minutes later. No two
   * payments have the same `providerOrderId`: where there is none yet, it is the order's `id`.
   */
  open: (
    order: Order & { subject: string; expiresAt: Date },
    returnAddress: string,
  ) => Promise<{ providerOrderId: string; paymentUrl: string }>;
  /** The order's status at the provider. `chosen` comes from the stand-in's page: a real provider must ignore it. */
  outcome: (order: Order, chosen?: Outcome) => Promise<Outcome>;
}

const standIn: PaymentProvider = {
  name: "stand-in",
  open: async ({ id }, returnAddress) => ({ providerOrderId: id, paymentUrl: returnAddress }),
  outcome: async (_order, chosen = "pending") => chosen,
};

/** No provider is connected yet: on a development server the page after the payment lets the user choose its outcome. */
export function paymentProvider({ production }: Pick<Settings, "production">): PaymentProvider {
  if (production) {
    throw new Refusal("PAYMENT_UNAVAILABLE", "支付服务暂时不可用，请稍后重试", { status: 503 });
  }
  return standIn;
}
