import { type Static, Type } from "typebox";
import { idOf, Who } from "../common";

export const Instant = Type.String({
  pattern: "^\\d{4}-\\d\\d-\\d\\dT\\d\\d:\\d\\d:\\d\\d(\\.\\d{1,3})?(Z|[+-]\\d\\d:\\d\\d)$",
  message: "时间无效",
});

/** The refusal of a text that does not fit begins with `name`. */
export const writtenText = (name: string, minLength: number, maxLength: number) =>
  Type.String({ minLength, maxLength, message: `${name}须为${minLength}至${maxLength}个字` });
export const countWithin = (name: string, minimum: number, maximum: number) =>
  Type.Integer({ minimum, maximum, message: `${name}须为${minimum}至${maximum}` });

const LAST_POSITION = 10_000;
export const position = (name: string) =>
  Type.Integer({
    minimum: -LAST_POSITION,
    maximum: LAST_POSITION,
    message: `${name}须在±${LAST_POSITION}之内`,
  });

/** `waiting` counts all that wait for a decision: the list may show fewer. */
export function queueOf<Item extends Parameters<typeof Type.Array>[0]>(item: Item) {
  return Type.Object({ items: Type.Array(item), waiting: Type.Integer() });
}

/** Both ends count. */
export const Period = Type.Object({ from: Type.Optional(Instant), to: Type.Optional(Instant) });
export type Period = Static<typeof Period>;

export const AdminUserRef = Type.Object({
  id: idOf<"user">(),
  ...Who.properties,
  displayName: Type.String({ untold: "未命名" }),
  phoneMasked: Type.Optional(Type.String()),
});
export type AdminUserRef = Static<typeof AdminUserRef>;

export const Administrator = Type.Object({
  ...Who.properties,
  displayName: Type.String({ untold: "管理员" }),
});

/** Shown whole, whatever it holds */
export const Snapshot = Type.Record(Type.String(), Type.Unknown());

/** The same of a change's one side, which other servers name otherwise */
export const snapshotOr = (...orElse: string[]) =>
  Type.Optional(Type.Record(Type.String(), Type.Unknown(), { orElse }));
