import { type Static, type TProperties, Type } from "typebox";
import { taskCategories } from "./choices";

declare const kind: unique symbol;

/** An id that fits only its own kind: a user's id does not pass for a task's. */
export type Id<Kind extends string> = string & { readonly [kind]: Kind };

export function idOf<Kind extends string>() {
  return Type.Unsafe<Id<Kind>>(Type.String({ minLength: 1, maxLength: 200 }));
}

/** ISO 8601 in UTC, "2026-08-25T04:00:00.000Z" */
export const Iso = Type.String({ holds: "time" });
/** A state or kind in small letters, of which there may be more than the app knows */
export const Code = Type.String({ holds: "code" });
/** Whole number of cents */
export const Cents = Type.Integer();
/** Whole number as decimal text, 1,000,000 = 1 yuan */
export const Micros = Type.String();
/** Basis points, 10000 = 100 % */
export const Bps = Type.Integer();

export const Who = Type.Object({
  publicId: Type.String({ untold: "------" }),
  displayName: Type.String({ untold: "用户" }),
});

export const UserRef = Type.Object({
  id: Type.Unsafe<Id<"user">>(Type.String({ orElse: ["publicId"] })),
  publicId: Type.String(),
  displayName: Type.String(),
  avatarUrl: Type.String(),
});
export type UserRef = Static<typeof UserRef>;

export const IdempotencyKey = Type.String({ minLength: 1, maxLength: 200 });

/** A small picture that travels inside a request. */
export const InlineJpeg = Type.String({
  pattern: "^data:image/jpeg;base64,",
  maxLength: 760_000,
  message: "图片无效或过大，请重新选择",
});

/** The body of a write that says nothing but that it is meant once. */
export const KeyOnly = Type.Object({ idempotencyKey: IdempotencyKey });

/** The body of a write that says nothing at all: `{}`. Apps opened before it was asked for send none. */
export const Nothing = Type.Unsafe<Record<string, never>>({});

/** A month of China's calendar, "2026-08" */
export const Month = Type.String({ pattern: "^2\\d{3}-(0[1-9]|1[0-2])$", message: "月份无效" });

export const TaskCategory = Type.Enum([...taskCategories]);
export type TaskCategory = Static<typeof TaskCategory>;

export const PublicId = Type.String({ pattern: "^\\d{6}$", message: "请输入6位用户号" });

/**
 * The body of a write that saves a form: whole, and beside it in `changes` what was changed since the form was read.
 * Where there are `changes`, only they count, because another device may have saved the rest anew.
 */
export function withChanges<Members extends TProperties>(members: Members) {
  const changes = Type.Partial(Type.Object(members));
  return Type.Object({ ...changes.properties, changes: Type.Optional(changes) });
}

/** The version or revision that the user saw; another one by now refuses the write. */
export const ExpectedVersion = Type.Integer({ minimum: 0 });

export function listOf<Item extends Parameters<typeof Type.Array>[0]>(item: Item) {
  return Type.Object({ items: Type.Array(item) });
}

/** Where a list goes on: the `nextBefore` of the page before. */
export const Before = Type.Optional(Type.String({ maxLength: 200 }));

export function pageOf<Item extends Parameters<typeof Type.Array>[0]>(item: Item) {
  return Type.Object({ items: Type.Array(item), nextBefore: nullable(Type.String()) });
}

export function nullable<Value extends Parameters<typeof Type.Array>[0]>(value: Value) {
  return Type.Union([value, Type.Null()]);
}

const anyId = Type.String({
  pattern: "^[\\da-fA-F]{8}(-[\\da-fA-F]{4}){3}-[\\da-fA-F]{12}$",
  code: "NOT_FOUND",
  message: "记录不存在或已被移除",
});

/**
 * The path parameter of "/things/:id". What cannot be an id is refused here, because the database would log an error
 * for it.
 */
export function pathId<Kind extends string>() {
  return Type.Object({ id: Type.Unsafe<Id<Kind>>(anyId) });
}

/** A greater limit than the server's greatest counts as that one. */
export const Limit = Type.Integer({ minimum: 1 });
export const Offset = Type.Integer({ minimum: 0, maximum: 1_000_000_000 });

/** The query of a list that is paged by position */
export const paging = { limit: Type.Optional(Limit), offset: Type.Optional(Offset) };

/** A typed text that narrows a list. One that fits no record gives an empty list. */
export const Filter = Type.Optional(Type.String({ maxLength: 200 }));

/** `total` counts all matches, not only those of this page. */
export function countedPageOf<Item extends Parameters<typeof Type.Array>[0]>(item: Item) {
  return Type.Object({ items: Type.Array(item), total: Type.Integer() });
}

/** Sign-ups that run or were paid; closed ones stand in no counter. */
export const ApplicationCounts = Type.Object({
  doing: Type.Integer(),
  pending: Type.Integer(),
  approved: Type.Integer(),
  member_rejected: Type.Integer(),
  appealed: Type.Integer(),
});
export type ApplicationCounts = Static<typeof ApplicationCounts>;
