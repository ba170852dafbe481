import { type Static, Type } from "typebox";
import { Cents, Iso, KeyOnly, listOf, nullable } from "./common";
import type { Endpoint } from "./endpoint";

const OfficialActivity = Type.Object({
  id: Type.String(),
  title: Type.String(),
  status: Type.Enum(["active", "upcoming", "ended"], { untold: "ended" }),
  summary: Type.String(),
  categoryLabel: Type.Optional(Type.String()),
  /** false hides it from the app's list */
  entryEnabled: Type.Boolean({ untold: true }),
  announcement: Type.Optional(
    Type.Object({
      title: Type.String(),
      publisher: Type.String(),
      statusLabel: Type.String(),
      items: Type.Array(Type.Object({ label: Type.String(), value: Type.String() })),
      footer: Type.String(),
    }),
  ),
});
export type OfficialActivity = Static<typeof OfficialActivity>;

const RefundOrder = Type.Object({
  orderNo: Type.String({ untold: "------" }),
  paidAt: Iso,
  amountCents: Cents,
});

const OfficialRefundState = Type.Object({
  activity: OfficialActivity,
  eligibility: Type.Object({
    eligible: Type.Boolean(),
    refunded: Type.Boolean(),
    /** The user only has to verify his real name to be eligible. */
    needsRealName: Type.Boolean(),
    message: Type.String(),
  }),
  /** An order on which an inviter has earned is not paid back. "possible": he may still do so. */
  inviterShare: Type.Enum(["none", "possible", "paid"]),
  order: nullable(RefundOrder),
  refund: Type.Optional(Type.Object({ order: nullable(RefundOrder), amountCents: Cents, completedAt: Iso })),
  bountyBalanceCents: Cents,
});
export type OfficialRefundState = Static<typeof OfficialRefundState>;

const params = Type.Object({ id: Type.String({ maxLength: 200 }) });

/** Every official activity refunds the fee of a yearly membership. */
export const ListActivities = {
  route: "GET /official-activities",
  reply: listOf(OfficialActivity),
} satisfies Endpoint;

export const ReadActivity = {
  route: "GET /official-activities/:id",
  params,
  reply: OfficialRefundState,
} satisfies Endpoint;

export const RefundYearlyFee = {
  route: "POST /official-activities/:id/refund",
  params,
  body: KeyOnly,
  reply: OfficialRefundState,
} satisfies Endpoint;
