/*
 * Describes the requests by which administrators list, create and change products and membership
 * benefits, and read the log of those changes. Terms are kept as versions: a listing gives the
 * latest version, the one in force and the scheduled ones, and a change to an existing entry names
 * the version it was based on. The members of a product's terms are written once and spread into
 * both the creating and the saving body.
 */
import { type Static, type TProperties, Type } from "typebox";
import { BenefitSnapshot, ProductType } from "../commerce";
import { ExpectedVersion, IdempotencyKey, Iso, Limit, listOf, nullable } from "../common";
import type { Endpoint } from "../endpoint";
import { Administrator, countWithin, Instant, position, Snapshot, snapshotOr, writtenText } from "./lists";

/**
 * Takes the bare members instead of a finished schema because it wraps them twice: `latest` needs
 * an option of its own, while `current` and `scheduled` share the plain one. An entry whose first
 * version still lies ahead can lack `current`; `scheduled` must be there, if only as an empty
 * array.
 */
function versioned<Members extends TProperties>(members: Members) {
  const version = Type.Object(members);
  return Type.Object({
    id: Type.String(),
    latest: Type.Optional(Type.Object(members, { orElse: ["current"] })),
    /** in force */
    current: Type.Optional(version),
    /** those that will come into force, the earliest first */
    scheduled: Type.Array(version),
  });
}

/** null: at once */
const effectiveAt = nullable(Iso);

/**
 * `quantity` names 1 for the case that it is not told, but the price names no such value: an
 * unknown price must not pass for a real one.
 */
const productVersion = {
  name: Type.String(),
  type: ProductType,
  version: Type.Integer(),
  enabled: Type.Boolean(),
  priceCents: Type.Integer({ staysEmpty: true }),
  quantity: Type.Integer({ untold: 1 }),
  durationDays: nullable(Type.Integer()),
  sortOrder: Type.Integer(),
  metadata: Snapshot,
  effectiveAt,
};

export const ListProductVersions = {
  route: "GET /admin/products",
  reply: listOf(versioned(productVersion)),
} satisfies Endpoint;

/**
 * When saving, "at once" is said by leaving `effectiveAt` out: this schema does not take the null
 * that the listings use for it.
 */
const saving = { effectiveAt: Type.Optional(Instant), idempotencyKey: Type.Optional(IdempotencyKey) };

/**
 * Name, price, quantity, position and `enabled` are required, so even the PATCH below sends the
 * terms whole, not just what changed.
 */
const ProductTerms = Type.Object({
  name: writtenText("套餐名称", 1, 80),
  priceCents: Type.Integer({ minimum: 0, maximum: 1_000_000_000, message: "请输入正确的商品价格" }),
  quantity: Type.Integer({ minimum: 1, maximum: 1_000_000, message: "商品发放数量必须为正整数" }),
  durationDays: nullable(countWithin("会员有效天数", 1, 3650)),
  sortOrder: position("展示顺序"),
  enabled: Type.Boolean(),
  metadata: Snapshot,
  ...saving,
});
export type ProductTerms = Static<typeof ProductTerms>;

/**
 * The client chooses the id. The pattern wants one letter or digit and then 2 to 39 further
 * characters, hence 3 to 40: "vip-30" fits, "-vip" and "VIP" do not.
 */
export const CreateProduct = {
  route: "POST /admin/products",
  body: Type.Object({
    id: Type.String({
      pattern: "^[a-z0-9][a-z0-9-]{2,39}$",
      message: "商品编号须为3至40位小写字母、数字或连字符",
    }),
    type: ProductType,
    ...ProductTerms.properties,
  }),
} satisfies Endpoint;

const params = Type.Object({ id: Type.String() });

export const SaveProduct = {
  route: "PATCH /admin/products/:id",
  params,
  body: Type.Object({ ...ProductTerms.properties, expectedVersion: ExpectedVersion }),
} satisfies Endpoint;

/**
 * The two rates stand after the spread so that they replace any members of the same name in it.
 */
export const ListBenefitVersions = {
  route: "GET /admin/membership-benefits",
  reply: listOf(
    versioned({
      ...BenefitSnapshot.properties,
      memberPayoutRateBps: Type.Integer({ staysEmpty: true }),
      publisherServiceFeeBps: Type.Integer({ staysEmpty: true }),
      effectiveAt,
    }),
  ),
} satisfies Endpoint;

/**
 * In hundredths of a percent: 1250 is 12.5%, and the maximum of 10,000 is 100%.
 */
const Rate = Type.Integer({ minimum: 0, maximum: 10_000, message: "收益比例和服务费率必须在0%至100%之间" });
const GiftCount = countWithin("赠送数量", 0, 1000);

export const SaveBenefits = {
  route: "PATCH /admin/membership-benefits/:id",
  params,
  body: Type.Object({
    memberPayoutRateBps: Rate,
    publisherServiceFeeBps: Rate,
    dailyFreeRefreshCount: GiftCount,
    giftedTopCount: GiftCount,
    priorityReview: Type.Boolean(),
    dedicatedService: Type.Boolean(),
    description: Type.String({ maxLength: 2000 }),
    /** 0 for a tier without a version */
    expectedVersion: ExpectedVersion,
    ...saving,
  }),
} satisfies Endpoint;

const CatalogType = Type.Enum(["product", "membership_benefit"]);
export type CatalogType = Static<typeof CatalogType>;

/**
 * `entityType` is required, so one request reads the changes of products or of benefits, not both.
 * `before` may be null; `after` may be absent but not null.
 */
export const ListCatalogChanges = {
  route: "GET /admin/config-audit",
  querystring: Type.Object({ entityType: CatalogType, limit: Type.Optional(Limit) }),
  reply: listOf(
    Type.Object({
      entityType: CatalogType,
      entityId: Type.String(),
      configVersion: Type.Integer(),
      actor: Administrator,
      createdAt: Iso,
      effectiveAt,
      before: Type.Union([Snapshot, Type.Null()], { orElse: ["beforeSnapshot", "previous"] }),
      after: snapshotOr("afterSnapshot", "next"),
    }),
  ),
} satisfies Endpoint;
