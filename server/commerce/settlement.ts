import { and, asc, eq, inArray, lte } from "drizzle-orm";
import type { FastifyInstance } from "fastify";
import type { Id } from "../../contract/common";
import { addMinutes, MINUTES_TO_PAY } from "../../rules/deadlines";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { ServiceFault } from "../base/outages";
import { notFound, Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { sharedReads } from "../base/shared-read";
import { type Database, inTransaction, only, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { inPortions } from "../database/portions";
import { payments } from "../database/schema";
import type { Sweep } from "../database/sweep";
import { countAttempt, tooOften } from "../http/attempts";
import { move } from "../ledger/move";
import { type Outcome, paymentProvider } from "../outside/payment";
import { notifyUser } from "../records/notices";
import { giveUpOrders, settleOrder } from "./delivery";

/* How a payment ends: by what the provider says of it, or because nobody has paid. */

type Payment = typeof payments.$inferSelect;

/** Longer than it may be paid: of a payment in the last seconds the provider may not know at once. */
export const OPEN_MINUTES = MINUTES_TO_PAY + 5;

const isOpen = inArray(payments.status, ["created", "pending"]);

/** With all of them unanswered, a round takes a minute. */
const MOST_A_ROUND = 200;
const AT_ONCE = 10;

/** Payments whose user never came back: paid ones are credited, the others closed. */
export function settleExpiredPayments(settings: Settings): Sweep {
  return async function expiredPayments(db) {
    const due = await db
      .select()
      .from(payments)
      .where(and(isOpen, lte(payments.expiresAt, clock.now())))
      .orderBy(asc(payments.expiresAt))
      .limit(MOST_A_ROUND);
    for (const portion of inPortions(due, AT_ONCE)) {
      await Promise.all(
        portion.map((payment) =>
          ask({ db, settings }, payment).catch(async (error) => {
            tellFault(`payment ${payment.id}`, error);
            await postpone(db, payment);
          }),
        ),
      );
    }
  };
}

const LONGEST_WAIT_MS = 3_600_000;

/**
 * It may have been paid, so it stays open while nobody knows. Each time it waits as long as it has waited already, which
 * makes room for the others; but after a whole day without the provider, nobody's money shall wait for another.
 */
async function postpone(db: Database, { id, createdAt }: Payment) {
  const now = clock.now();
  const waitedMs = now.getTime() - addMinutes(createdAt, OPEN_MINUTES).getTime();
  const expiresAt = new Date(now.getTime() + Math.min(waitedMs, LONGEST_WAIT_MS));
  await db
    .update(payments)
    .set({ expiresAt })
    .where(and(eq(payments.id, id), isOpen));
}

type Server = Pick<FastifyInstance, "db" | "settings">;

const shared = sharedReads<Settled>();

interface Settled {
  payment: Payment;
  /** Its money has come, or never will. */
  isOver: boolean;
}

/** Of all payments of a user together: the provider answers the whole platform only so often. */
const QUESTIONS_A_MINUTE = 60;

/**
 * How a payment stands, for whoever wants to know: its address is public, and anybody can open any number of them. A
 * process asks one question about it at a time. The payer has a count of his own, apart from a copy of his token.
 */
export function settle({ db, settings }: Server, id: Id<"payment">, asker: string, chosen?: Outcome) {
  // An address may have its letters in capitals, and in production choose whatever it likes.
  const question = settings.production ? id.toLowerCase() : `${id} ${chosen}`;
  return shared(`${asker} ${question}`, async () => {
    const payment = await stored(db, id);
    // Who has paid must not depend on whether the provider answers.
    if (isCredited(payment)) return { payment, isOver: true };
    const limit = { count: QUESTIONS_A_MINUTE, until: addMinutes(clock.now(), 1), refusal: tooOften };
    await inTransaction(db, (tx) => countAttempt(tx, `payments:${asker}:${payment.userId}`, limit, settings));
    return ask({ db, settings }, payment, chosen);
  });
}

/** Asks the provider, and applies what it says. That takes effect once, whoever comes first. */
async function ask({ db, settings }: Server, payment: Payment, chosen?: Outcome): Promise<Settled> {
  const provider = paymentProvider(settings);
  // Another provider, such as the stand-in before the server was opened, has taken no money.
  const outcome = payment.provider === provider.name ? await provider.outcome(payment, chosen) : "pending";
  return {
    payment: await inTransaction(db, (tx) => apply(tx, payment.id, outcome)),
    isOver: outcome !== "pending",
  };
}

async function stored(db: Database, id: Id<"payment">) {
  const [payment] = await db.select().from(payments).where(eq(payments.id, id));
  if (!payment) throw notFound("支付订单不存在");
  return payment;
}

/**
 * Who comes back while the provider does not answer, or after strangers have asked too often, has perhaps paid: he reads
 * no error, nor that he has not.
 */
export async function asFarAsKnown({ db }: Server, id: Id<"payment">, error: unknown): Promise<Payment> {
  if (error instanceof ServiceFault) tellFault(`payment ${id}`, error);
  else if (!(error instanceof Refusal && error.code === "RATE_LIMITED")) throw error;
  const payment = await stored(db, id);
  return isCredited(payment) ? payment : { ...payment, status: "pending" };
}

const isCredited = ({ status }: Payment) => status === "paid" || status === "refunded";

async function apply(tx: Tx, id: Id<"payment">, outcome: Outcome): Promise<Payment> {
  const payment = await only(tx.select().from(payments).where(eq(payments.id, id)).for("update"));
  const { status } = payment;
  if (isCredited(payment)) return payment;
  if (outcome === "paid") return payment.orderId ? buy(tx, payment, payment.orderId) : credit(tx, payment);
  if (status === "closed" || status === "failed") return payment;
  if (outcome === "pending" && payment.expiresAt > clock.now()) return payment;
  if (payment.orderId) await giveUpOrders(tx, [payment.orderId]);
  return change(tx, payment, { status: outcome === "pending" ? "closed" : outcome });
}

async function buy(tx: Tx, payment: Payment, orderId: Id<"order">) {
  return change(tx, payment, { status: await settleOrder(tx, orderId), paidAt: clock.now() });
}

/** Also money that arrives after its payment was closed belongs to the user. */
async function credit(tx: Tx, payment: Payment) {
  const { id, userId, amountCents, providerOrderId } = payment;
  await move(tx, userId, {
    wallet: "bounty",
    kind: "recharge_confirmed",
    amountCents,
    sourceKey: `payment:${id}`,
    refId: id,
    detail: { ...(providerOrderId && { providerReference: providerOrderId }) },
  });
  await notifyUser(tx, userId, {
    type: "wallet",
    severity: "success",
    title: "充值已到账",
    body: `¥${yuanText(amountCents)} 已存入悬赏钱包。`,
    entityType: "payment",
    entityId: id,
  });
  return change(tx, payment, { status: "paid", paidAt: clock.now() });
}

function change(tx: Tx, { id }: Payment, values: Partial<Payment>) {
  return only(tx.update(payments).set(values).where(eq(payments.id, id)).returning());
}
