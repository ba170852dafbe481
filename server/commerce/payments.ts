/*
 * Opens outside payments and brings their outcome back to the user. A top-up or an order goes
 * through openPayment, which registers the payment with the provider and stores it as pending.
 * Three routes later ask how it stands: the owner's reconcile, the payer's return page and the
 * provider's notification. All three go through settle, which asks the provider and applies the
 * answer, so none of them changes a payment by itself.
 */
import { and, eq } from "drizzle-orm";
import type { FastifyReply, FastifyRequest } from "fastify";
import { LEAST_TOP_UP_YUAN, TOP_UP_TOO_SMALL } from "../../contract/choices";
import { HearOfPayment, ReconcilePayment, ReturnFromPayment, TopUp } from "../../contract/wallet";
import { addMinutes, MINUTES_TO_PAY } from "../../rules/deadlines";
import { centsOfYuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { notFound, Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import { payments, users } from "../database/schema";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { counted } from "../http/own-line";
import { transact, writeInSteps } from "../http/transact";
import { sendPage } from "../outside/page";
import { paymentProvider } from "../outside/payment";
import { beneficiary, paymentPage } from "./payment-page";
import { asFarAsKnown, OPEN_MINUTES, settle } from "./settlement";

export const paymentRoutes: Routes = async (app) => {
  answer(app, TopUp, transact(topUp), thirtyAMinute);
  answer(app, ReconcilePayment, writeInSteps(reconcile));
  answer(
    app,
    ReturnFromPayment,
    async ({ params, query, server }, reply) => {
      // The second handler sees only a failure of settle. It either yields the payment as far as
      // it is known or throws again, so the page below has a payment to show.
      const payment = await settle(server, params.id, "anyone", query.result).then(
        ({ payment }) => payment,
        (error) => asFarAsKnown(server, params.id, error),
      );
      const payer = await only(server.db.select().from(users).where(eq(users.id, payment.userId)));
      return sendPage(reply, paymentPage(payment, payer));
    },
    anyone,
  );
  answer(
    app,
    HearOfPayment,
    async ({ params, server }, reply) => {
      const { isOver } = await settle(server, params.id, "anyone");
      // The provider repeats its notification until it reads this very word.
      return reply.send(isOver ? "success" : "fail");
    },
    { ...anyone, onRequest: leaveBody },
  );
};

/** Nothing in a notification is believed, so it is not read: Alipay's content type is malformed, and would be refused. */
async function leaveBody({ raw }: FastifyRequest, reply: FastifyReply) {
  // Runs on request, before the body is parsed. With these headers gone the request looks as if it
  // had no body, so no parser is chosen for it.
  for (const name of ["content-type", "content-length", "transfer-encoding"]) delete raw.headers[name];
  // Else the rest of an endless one would be fetched after the answer.
  reply.header("Connection", "close");
}

const GREATEST_CENTS = 5_000_000;

async function topUp(tx: Tx, { user, body, origin, settings }: Asked<typeof TopUp>) {
  // An unreadable amount becomes 0 and fails the minimum check, so it needs no refusal of its own.
  const amountCents = centsOfYuanText(body.amount) ?? 0;
  if (amountCents < LEAST_TOP_UP_YUAN * 100) throw new Refusal("AMOUNT_INVALID", TOP_UP_TOO_SMALL);
  if (amountCents > GREATEST_CENTS)
    throw new Refusal("AMOUNT_INVALID", `单次最多充值${GREATEST_CENTS / 100}元`);
  return {
    payment: await openPayment(tx, { userId: user.id, type: "wallet_topup", amountCents }, origin, settings),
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
  // The id is made here and not by the insert, because the provider is given return and
  // notification addresses that contain it.
  const id = newId<"payment">();
  const payer = await only(tx.select().from(users).where(eq(users.id, values.userId)));
  const now = clock.now();
  // The provider gets the shorter deadline; the stored row stays open five minutes longer, so that
  // a payment made in the last moments can still be heard of before a sweep closes it.
  const order = {
    id,
    amountCents: values.amountCents,
    subject: beneficiary(values, payer),
    expiresAt: addMinutes(now, MINUTES_TO_PAY),
  };
  const address = `${origin}/api/v1/payments/${id}`;
  const { providerOrderId, paymentUrl } = provider.open(order, {
    back: `${address}/return`,
    notification: `${address}/notification`,
  });
  // The provider's name is stored because settlement asks only the provider that opened the
  // payment; under another one the outcome counts as pending.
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
  // The owner is part of the condition, so a stranger's payment and one that does not exist give
  // the same answer, and neither reaches the provider.
  const [own] = await db
    .select({ id: payments.id })
    .from(payments)
    .where(and(eq(payments.id, params.id), eq(payments.userId, user.id)));
  if (!own) throw notFound("支付订单不存在");
  // Counted under the user's own key, so questions from the public routes, which ask as "anyone",
  // do not use up his allowance.
  const { payment } = await settle({ db, settings }, own.id, counted(user));
  return { payment: { status: payment.status } };
}
