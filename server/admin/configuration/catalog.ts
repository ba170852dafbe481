/*
 * Lets administrators list and save products and the benefit tiers of membership plans. A save
 * checks that its author saw the latest version, builds the whole next version and passes it to
 * `addVersion` with the state before and after; an existing version is not edited here. A product
 * comes first: a tier other than the free one can be saved only once the product of its plan
 * exists. Lists of changes are read back from the audit.
 */
import {
  type CatalogType,
  CreateProduct,
  ListBenefitVersions,
  ListCatalogChanges,
  ListProductVersions,
  type ProductTerms,
  SaveBenefits,
  SaveProduct,
} from "../../../contract/admin/catalog";
import type { BenefitSnapshot, ProductType } from "../../../contract/commerce";
import type { Id } from "../../../contract/common";
import { byRank, planIdOf, productIdOf } from "../../../rules/memberships";
import { invalid, notFound, Refusal } from "../../base/refusal";
import type { Database, Tx } from "../../database/connection";
import type { ConfiguredProduct } from "../../holdings/configured-product";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read, transact } from "../../http/transact";
import { changesOf, readChanges } from "../audit-timeline";
import { addVersion, latestVersion, readVersioned, timesOf, type VersionDetail } from "./versions";

/** Products and benefit tiers. Every save is a new version; what was bought keeps the one it was bought with. */
export const catalogEditingRoutes: Routes = async (app) => {
  answer(app, ListProductVersions, read(listProducts), administrator);
  answer(app, CreateProduct, transact(createProduct), administrator);
  answer(app, SaveProduct, transact(saveProduct), administrator);
  answer(app, ListBenefitVersions, read(listTiers), administrator);
  answer(app, SaveBenefits, transact(saveBenefits), administrator);
  answer(app, ListCatalogChanges, read(listChanges), administrator);
};

async function listProducts(db: Database, _asked: Asked<typeof ListProductVersions>) {
  const products = await readVersioned<ConfiguredProduct>(db, "product");
  // Ordered by the latest version, even if that one is only planned and another is still in force.
  return { items: products.sort((a, b) => a.latest.sortOrder - b.latest.sortOrder) };
}

async function createProduct(tx: Tx, { user, body }: Asked<typeof CreateProduct>) {
  const { id, type } = body;
  const planId = planIdOf(id);
  // `planIdOf` takes the prefix off an id and returns other ids as they are. So
  // `membership-weekly` gives `weekly` and passes, `weekly` gives itself and fails, and
  // `membership-free` would clash with the tier that needs no product. Other types must come back
  // unchanged, which keeps the prefix for plans.
  const isIdRight = type === "membership" ? ![id, "", "free"].includes(planId) : planId === id;
  if (!isIdRight) {
    const form = "会员套餐的编号须为 membership- 加档位编号，如 membership-monthly";
    const message = type === "membership" ? form : "membership- 开头的编号仅用于会员套餐";
    throw new Refusal("PRODUCT_ID_INVALID", message, { status: 400 });
  }
  if (await latestVersion(tx, "product", id)) throw new Refusal("PRODUCT_ID_IN_USE", "商品编号已被使用");
  return addProductVersion(tx, user.id, { id, type, before: null }, body);
}

async function saveProduct(tx: Tx, { user, params: { id }, body }: Asked<typeof SaveProduct>) {
  const before = await latestAsSeen<ConfiguredProduct>(tx, "product", id, body.expectedVersion);
  if (!before) throw notFound("商品不存在");
  // The type is taken from the stored product, not from the request, so a product cannot change
  // from a pack into a plan.
  return addProductVersion(tx, user.id, { id, type: before.type, before }, body);
}

async function addProductVersion(
  tx: Tx,
  actorId: Id<"user">,
  { id, type, before }: { id: string; type: ProductType; before: ConfiguredProduct | null },
  { name, enabled, priceCents, quantity, durationDays, sortOrder, metadata, effectiveAt }: ProductTerms,
) {
  // A plan is measured in days and anything else in quantity. These checks stand here because
  // creating and saving both pass through.
  if (type === "membership" && !durationDays) throw invalid("会员套餐必须填写有效天数");
  if (type !== "membership" && durationDays) throw invalid("只有会员套餐可以填写有效天数");
  if (type === "membership" && quantity !== 1)
    throw invalid("会员套餐的发放份数只能为1，时长请用有效天数设置");
  // A new product starts at 1. A save of version 3 makes 4, and `latestAsSeen` has made sure that
  // 3 was the latest.
  const version = (before?.version ?? 0) + 1;
  const data = { type, name, version, enabled, priceCents, quantity, durationDays, sortOrder, metadata };
  await addVersion(
    tx,
    { type: "product", key: id, version, data, actorId, ...timesOf(effectiveAt) },
    { before: before && { ...before }, after: data satisfies ConfiguredProduct },
  );
  return {};
}

/** A plan's tier is there from the moment that its product is, without a version. */
async function listTiers(db: Database, _asked: Asked<typeof ListBenefitVersions>) {
  const [products, tiers] = await Promise.all([
    readVersioned<ConfiguredProduct>(db, "product"),
    readVersioned<Omit<BenefitSnapshot, "effectiveAt">>(db, "membership_benefit"),
  ]);
  const plans = products
    .filter(({ latest }) => latest.type === "membership")
    .sort((a, b) => byRank(a.latest, b.latest));
  // The free tier has no product, so it is put in by hand, ahead of the plans in their rank.
  const planIds = ["free", ...plans.map(({ id }) => planIdOf(id))];
  // A plan without a saved tier still appears, with its id and nothing scheduled, so that the
  // console can offer to fill it in.
  return { items: planIds.map((id) => tiers.find((tier) => tier.id === id) ?? { id, scheduled: [] }) };
}

async function saveBenefits(tx: Tx, { user, params: { id: planId }, body }: Asked<typeof SaveBenefits>) {
  // The product's latest version is enough, even if it is not on sale yet, so a tier can be
  // prepared before its plan starts.
  if (planId !== "free" && !(await latestVersion(tx, "product", productIdOf(planId)))) {
    throw notFound("会员档位不存在");
  }
  const before = await latestAsSeen<BenefitSnapshot>(tx, "membership_benefit", planId, body.expectedVersion);
  const times = timesOf(body.effectiveAt);
  // The same as the latest version plus one, since `latestAsSeen` has just compared the two. The
  // first save of a tier expects 0 and makes 1.
  const version = body.expectedVersion + 1;
  const data: BenefitSnapshot = {
    planId,
    memberPayoutRateBps: body.memberPayoutRateBps,
    publisherServiceFeeBps: body.publisherServiceFeeBps,
    dailyFreeRefreshCount: body.dailyFreeRefreshCount,
    giftedTopCount: body.giftedTopCount,
    priorityReview: body.priorityReview,
    dedicatedService: body.dedicatedService,
    description: body.description,
    configVersion: version,
    effectiveAt: times.effectiveAt.toISOString(),
  };
  await addVersion(
    tx,
    { type: "membership_benefit", key: planId, version, data, actorId: user.id, ...times },
    { before, after: data },
  );
  return {};
}

/**
 * Returns the latest data, or null if there is none, provided that the caller had seen that
 * version.
 */
async function latestAsSeen<Data>(tx: Tx, type: CatalogType, key: string, expectedVersion: number) {
  const latest = await latestVersion<Data>(tx, type, key);
  // Something never saved counts as version 0. Expecting 0 of a missing product passes here and
  // returns null, which `saveProduct` then answers as not found; expecting 2 of it is a conflict.
  if ((latest?.version ?? 0) !== expectedVersion) {
    throw new Refusal("CONFIG_VERSION_CONFLICT", "配置已被其他管理员更新，请核对最新版本后重新保存");
  }
  return latest?.data ?? null;
}

async function listChanges(db: Database, { query }: Asked<typeof ListCatalogChanges>) {
  const { entityType } = query;
  const changes = await readChanges<VersionDetail>(db, changesOf("configuration", entityType), query);
  return { items: changes.map((change) => ({ ...change, entityType })) };
}
