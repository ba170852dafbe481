import { type Static, Type } from "typebox";

export const TicketCategory = Type.Enum([
  "account",
  "task",
  "payment",
  "withdrawal",
  "real_name",
  "violation",
  "technical",
  "other",
]);
export type TicketCategory = Static<typeof TicketCategory>;
