import { and, eq, inArray, lte } from "drizzle-orm";
import type { FastifyInstance } from "fastify";
import { LEAST_TOP_UP_YUAN, TOP_UP_TOO_SMALL } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { ReconcilePayment, ReturnFromPayment, TopUp } from "../../contract/wallet";
import { addMinutes } from "../../rules/deadlines";
import { centsOfYuanText, yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { notFound, Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { ownTurns, turns } from "../base/turns";
import { type Database, inTransaction, only, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { payments, users } from "../database/schema";
import type { Sweep } from "../database/sweep";
import { anyone } from "../http/access";
import { answer, type Handler, type Routes } from "../http/answer";
import { type Asked, askedOf } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { counted } from "../http/own-line";
import { transact, writeInSteps } from "../http/transact";
import { move } from "../ledger/move";
import { sendPage } from "../outside/page";
import { type Outcome, paymentProvider } from "../outside/payment";
import { notifyUser } from "../records/notices";
import { giveUpOrders, settleOrder } from "./delivery";
import { beneficiary, paymentPage } from "./payment-page";

export const paymentRoutes: Routes = async (app) => {
  answer(app, TopUp, inProvidersTurn(transact(topUp)), thirtyAMinute);
  answer(app, ReconcilePayment, writeInSteps(reconcile));
  answer(
    app,
    ReturnFromPayment,
    async ({ params, query, server }, reply) => {
      const payment = await settle(server, params.id, query.result);
      const payer = await only(server.db.select().from(users).where(eq(users.id, payment.userId)));
      return sendPage(reply, paymentPage(payment, payer));
    },
    anyone,
  );
};

const GREATEST_CENTS = 5_000_000;
const OPEN_MINUTES = 30;
/** Before the outcome is asked for: of a payment in the last seconds the provider may not know at once. */
const MINUTES_TO_PAY = 25;

type Payment = typeof payments.$inferSelect;

async function topUp(tx: Tx, { user, body, origin, settings }: Asked<typeof TopUp>) {
  const amountCents = centsOfYuanText(body.amount) ?? 0;
  if (amountCents < LEAST_TOP_UP_YUAN * 100) throw new Refusal("AMOUNT_INVALID", TOP_UP_TOO_SMALL);
  if (amountCents > GREATEST_CENTS)
    throw new Refusal("AMOUNT_INVALID", `单次最多充值${GREATEST_CENTS / 100}元`);
  return {
    payment: await openPayment(tx, { userId: user.id, type: "wallet_topup", amountCents }, origin, settings),
  };
}

const TOO_BUSY = "当前支付的人较多，请稍后再试";
const inOwnTurn = ownTurns(TOO_BUSY);
let inSharedTurn: ReturnType<typeof turns> | undefined;

/**
 * For a write that may open a payment. The provider is asked inside its transaction and can be slow: that keeps one
 * connection for each user, and a quarter of all, from the others.
 */
export function inProvidersTurn(write: Handler): Handler {
  return async (request, reply) => {
    if ((request.body as { paymentMethod?: string }).paymentMethod === "wallet") return write(request, reply);
    const { user, isAwaited } = askedOf(request);
    const connections = request.server.db.$client.options.max ?? 0;
    inSharedTurn ??= turns(Math.max(1, Math.floor(connections / 4)), TOO_BUSY);
    const inTurn = inSharedTurn;
    return inOwnTurn(counted(user), () => inTurn(() => write(request, reply), isAwaited), isAwaited);
  };
}

/** Opens an outside payment. The user pays it on the provider's page, to which the reply leads. */
export async function openPayment(
  tx: Tx,
  values: Pick<typeof payments.$inferInsert, "userId" | "type" | "amountCents" | "orderId">,
  origin: string,
  settings: Settings,
) {
  const provider = paymentProvider(settings);
  const id = newId<"payment">();
  const payer = await only(tx.select().from(users).where(eq(users.id, values.userId)));
  const now = clock.now();
  const order = {
    id,
    amountCents: values.amountCents,
    subject: beneficiary(values, payer),
    expiresAt: addMinutes(now, MINUTES_TO_PAY),
  };
  const { providerOrderId, paymentUrl } = await provider.open(
    order,
    `${origin}/api/v1/payments/${id}/return`,
  );
  await tx.insert(payments).values({
    ...values,
    id,
    provider: provider.name,
    providerOrderId,
    status: "pending",
    expiresAt: addMinutes(now, OPEN_MINUTES),
  });
  return { id, status: "pending" as const, paymentUrl };
}

async function reconcile(db: Database, { user, params, settings }: Asked<typeof ReconcilePayment>) {
  const [own] = await db
    .select({ id: payments.id })
    .from(payments)
    .where(and(eq(payments.id, params.id), eq(payments.userId, user.id)));
  if (!own) throw notFound("支付订单不存在");
  const { status } = await settle({ db, settings }, own.id);
  return { payment: { status } };
}

/** Payments whose user never came back: paid ones are credited, the others closed. */
export function settleExpiredPayments(settings: Settings): Sweep {
  return async function expiredPayments(db) {
    const due = await db
      .select({ id: payments.id })
      .from(payments)
      .where(and(inArray(payments.status, ["created", "pending"]), lte(payments.expiresAt, clock.now())));
    for (const { id } of due) {
      // One that cannot be settled must not hold up the others; the next round tries it again.
      await settle({ db, settings }, id).catch((error) => tellFault(`payment ${id}`, error));
    }
  };
}

/** Asks the provider how a payment stands and applies it. It takes effect once, whoever comes first. */
async function settle(
  { db, settings }: Pick<FastifyInstance, "db" | "settings">,
  id: Id<"payment">,
  chosen?: Outcome,
): Promise<Payment> {
  const [payment] = await db.select().from(payments).where(eq(payments.id, id));
  if (!payment) throw notFound("支付订单不存在");
  // The provider is asked before anything is locked: its answer may take long.
  const outcome = await paymentProvider(settings).outcome(payment, chosen);
  return inTransaction(db, (tx) => apply(tx, id, outcome));
}

async function apply(tx: Tx, id: Id<"payment">, outcome: Outcome): Promise<Payment> {
  const payment = await only(tx.select().from(payments).where(eq(payments.id, id)).for("update"));
  const { status } = payment;
  if (status === "paid" || status === "refunded") return payment;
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
