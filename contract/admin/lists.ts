import { type Static, Type } from "typebox";
import { idOf, Who } from "../common";

export const Instant = Type.String({
  pattern: "^\\d{4}-\\d\\d-\\d\\dT\\d\\d:\\d\\d:\\d\\d(\\.\\d{1,3})?(Z|[+-]\\d\\d:\\d\\d)$",
  message: "时间无效",
});

/** Both ends count. */
export const Period = Type.Object({ from: Type.Optional(Instant), to: Type.Optional(Instant) });
export type Period = Static<typeof Period>;

export const AdminUserRef = Type.Object({
  id: idOf<"user">(),
  ...Who.properties,
  phoneMasked: Type.Optional(Type.String()),
});
export type AdminUserRef = Static<typeof AdminUserRef>;

/** Shown whole, whatever it holds */
export const Snapshot = Type.Record(Type.String(), Type.Unknown());
