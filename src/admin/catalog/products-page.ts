/*
 * Lists the products on sale and lets administrators add new ones or save new versions of those
 * that exist. The page reads products, change records and membership tiers together, because a
 * membership can be bought only when its tier has benefits in force. Both forms go through the
 * same steps: the fields are turned into terms, the effects are put as a question, the write is
 * sent with a key and the page is read again. The clicks for unfolding the form for a new product
 * and for opening a change record are set up separately, once the area starts.
 */
import type { ProductTerms } from "../../../contract/admin/catalog";
import type { ProductType } from "../../../contract/commerce";
import { productIdOf } from "../../../rules/memberships";
import { plainYuan } from "../../../rules/money";
import { membershipPlans } from "../../client/account";
import { api, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { html } from "../../common/markup";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import {
  areChangesMeant,
  choiceOf,
  fieldsOf,
  isUnfolded,
  readAfterSaving,
  readAgainIfRefused,
  saveButton,
  unfold,
  wholeNumber,
} from "../frame/editors";
import { textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { cardHead, listOr } from "../frame/parts";
import { warning } from "../frame/records";
import { joined, labelOf, toldYuan } from "../frame/texts";
import { benefitsPage } from "./benefits-page";
import {
  changesCard,
  openChange,
  planLines,
  readChanges,
  timeField,
  versionLine,
  wishedTime,
} from "./versions";

type Product = ReplyOf<"GET /admin/products">["items"][number];

/**
 * Typed by the product types, so a new type does not compile until it is named here. The same
 * record fills the choice, labels the products and checks what was chosen.
 */
const typeNames: Record<ProductType, string> = {
  refresh_pack: "刷新包",
  top_pack: "置顶包",
  membership: "会员套餐",
  expedite_pack: "快审包",
  recommend_pack: "推荐包",
};

export const productsPage = consolePage({
  mode: "products",
  loading: "正在读取商品版本与审计记录…",
  failure: "商品配置读取失败",
  first: {},
  // The parts are used by position: products first, change records second, as on the benefits
  // page, and tiers third.
  ask: (_state: object) =>
    Promise.all([api("GET /admin/products"), readChanges("product"), api("GET /admin/membership-benefits")]),
  // A product has its tier if a tier in force maps to its id or the plans offered to users name
  // it; either is enough. For products that are no membership the answer has no effect.
  draw: ([{ items }, changes, tiers], state) => [
    cardHead({
      title: "商品套餐",
      note: "价格、数量、有效期、排序和上下架均保存为新版本",
      tag: `${items.length} 项`,
    }),
    warning("停用只阻止新购买；历史订单、已发库存和已开通会员均继续按购买快照执行。"),
    creator(isUnfolded(state, NEW)),
    listOr(
      items,
      (product) =>
        editor(
          product,
          tiers.items.some(({ id, current }) => current && productIdOf(id) === product.id) ||
            membershipPlans.value.some(({ productId }) => productId === product.id),
        ),
      "暂无商品套餐",
    ),
    changesCard(changes),
  ],
});

const limits = {
  name: html`required maxlength="80"`,
  price: html`type="number" min="0" max="10000000" step="0.01" required`,
};

/** The draft of a new product. What is stored has none: a half-typed price would come into force days later. */
const NEW = "product new";

/**
 * Folded up, the form is merely hidden and stays in the page. `NEW` names both the unfolded part
 * and the draft, so the two must be changed together.
 */
function creator(isOpen: boolean) {
  const fields = fieldsOf("new");
  return html`<section class="kvl-admin-card"><button type="button" class="kvl-admin-unfold" data-admin-product-new aria-expanded="${String(isOpen)}">＋ 新增商品套餐</button>
<form class="kvl-admin-form-grid ${!isOpen && "hidden"}" data-admin-product-create data-draft="${NEW}">${[
    fields.input(
      "商品编号",
      "id",
      "",
      html`required pattern="[a-z0-9][a-z0-9\\-]{2,39}" title="3至40位小写字母、数字或连字符" placeholder="例如 refresh-30"`,
    ),
    fields.choice("类型", "type", typeNames),
    fields.input("套餐名称", "name", "", html`${limits.name} placeholder="用户看到的名称"`),
    fields.input("价格（元）", "priceYuan", "", limits.price),
    fields.input("发放次数/数量", "quantity", 1, html`${wholeNumber(1, 1_000_000)} required`),
    fields.input("会员有效天数", "durationDays", "", html`${wholeNumber(1, 3650)} placeholder="非会员留空"`),
    fields.input("展示顺序", "sortOrder", 0, wholeNumber(-10_000, 10_000)),
    timeField(fields),
    fields.text("扩展配置 JSON", "metadata", "{}"),
  ]}<div class="checks">${fields.tick("创建后允许购买", "enabled", true)}</div>${saveButton("创建真实套餐")}</form></section>`;
}

/** A price that is not told stays empty: nobody is to sell for nothing unawares. */
const priceText = (cents?: number) => (cents === undefined ? "" : plainYuan(cents));

/** A membership is sold once its tier has benefits in force. */
function editor(product: Product, hasTier: boolean) {
  const { id, latest, current } = product;
  // Without a version there is nothing to edit, so the product is left blank, though the number in
  // the page's head still counts it.
  if (!latest) return html``;
  const { name, type, version, enabled } = latest;
  const isPlan = type === "membership";
  // A membership without a tier is never marked as on sale, even if its current version is
  // enabled, and a warning says what to do about it.
  const lacksTier = isPlan && !hasTier;
  const isOnSale = !lacksTier && (current?.enabled ?? false);
  // The newest version number is part of the name given to the fields, so the fields of a later
  // version are told apart from these.
  const fields = fieldsOf(`${id} v${version}`);
  // The tag has three outcomes: on sale, "已停用" when the version in force is disabled, and "尚未生效"
  // for the rest. The last covers a product with nothing in force as well as an enabled membership
  // that lacks its tier.
  return html`<section class="kvl-admin-product ${isOnSale && "on-sale"}" data-id="${id}">${cardHead({
    title: name || id,
    note: joined(id, labelOf(typeNames, type), `最新 v${version}`),
    tag: isOnSale ? "销售中" : current?.enabled === false ? "已停用" : "尚未生效",
  })}
${lacksTier && warning("用户还不能购买：该档位没有生效的权益。请到“会员权益”填写并保存。")}
<form class="kvl-admin-form-grid" data-admin-product-form data-product-id="${id}" data-product-type="${type}" data-version="${version}">${[
    fields.input("套餐名称", "name", name, limits.name),
    fields.input("价格（元）", "priceYuan", priceText(latest.priceCents), limits.price),
    fields.input(
      isPlan ? "发放份数" : type === "top_pack" ? "库存小时数" : "库存次数/天数",
      "quantity",
      latest.quantity,
      html`${wholeNumber(1, 1_000_000)} required`,
    ),
    fields.input(
      "会员有效天数",
      "durationDays",
      latest.durationDays ?? "",
      html`${wholeNumber(1, 3650)} ${isPlan ? "required" : "disabled"}`,
    ),
    fields.input("展示顺序", "sortOrder", latest.sortOrder, wholeNumber(-10_000, 10_000)),
    timeField(fields, product),
    fields.text("扩展配置 JSON", "metadata", JSON.stringify(latest.metadata)),
  ]}<div class="checks">${fields.tick("允许新购买", "enabled", enabled)}</div>${saveButton("保存为新版本")}</form>
${versionLine(product, ({ version, priceCents }, time) => `v${version} · ${time} · ${toldYuan(priceCents)}`, "历史订单不会随本次修改改变")}</section>`;
}

export function startCatalog() {
  // Unfolding works on the page's state and not on the form, so that the form is still open when
  // the page is drawn again.
  onConsole("click", "[data-admin-product-new]", () => unfold(productsPage.state, NEW));
  onConsole("click", "[data-admin-audit-detail]", ({ dataset }) => {
    // The attribute holds the record's position in the list that was drawn, so it fits only the
    // list it was drawn from. Both pages keep that list at index 1. The products page goes first
    // if it has a value, and a number that finds nothing is ignored.
    const change = (productsPage.value ?? benefitsPage.value)?.[1][Number(dataset.adminAuditDetail)];
    if (change) openChange(change);
  });
}

export const productActions: Action[] = [
  { control: "[data-admin-product-create]", on: "submit", run: create },
  { control: "[data-admin-product-form]", on: "submit", run: save },
];

/**
 * There is no earlier version to compare with, so the question tells just the time from which the
 * product holds. Invalid JSON or a membership without days throws before that question is put.
 */
async function create(form: HTMLElement) {
  const { id = "", type: chosen } = textsOf(form);
  // A choice that is not among the names falls back to the refresh pack, so a name is at hand for
  // the question below.
  const type = choiceOf(typeNames, chosen) ?? "refresh_pack";
  const wish = { id, type, ...termsOf(form, type) };
  if (!areChangesMeant(form, `新增${typeNames[type]}`, ...planLines(wish, undefined, comparedTerms))) return;
  await keyedWrite({ prefix: "product-create", scope: [NEW, wish], draft: NEW }, (idempotencyKey) =>
    api("POST /admin/products", { body: { ...wish, idempotencyKey } }),
  );
  notify("商品套餐已创建");
  // Folded up before the page is read again, so that the new drawing shows the form closed.
  unfold(productsPage.state, NEW, false);
  await readAfterSaving(productsPage, form);
}

/**
 * The product comes from what the page read last. Its type is taken from there as well, since this
 * form has no field for it.
 */
async function save(form: HTMLElement) {
  const product = productsPage.value?.[0].items.find(({ id }) => id === form.dataset.productId);
  if (!product?.latest) return;
  const { id, latest } = product;
  // The expected version is the one written into the form when it was drawn, not the newest one
  // known now. Taking the latter would hide that the fields show older terms.
  const wish = { ...termsOf(form, latest.type, product), expectedVersion: Number(form.dataset.version) };
  if (!areChangesMeant(form, latest.name, ...planLines(wish, product, comparedTerms))) return;
  // The key's scope holds the id and the whole wish, so the same wish sent twice can be
  // recognised, while a changed price counts as another write.
  await readAgainIfRefused(
    productsPage,
    keyedWrite({ prefix: "product-update", scope: [id, wish] }, (idempotencyKey) =>
      api("PATCH /admin/products/:id", { id, body: { ...wish, idempotencyKey } }),
    ),
  );
  notify("商品配置新版本已保存");
  await readAfterSaving(productsPage, form);
}

type ComparedTerms = Pick<ProductTerms, "priceCents" | "quantity" | "durationDays" | "enabled">;

/**
 * Name, sort order and metadata are missing here, so the question does not list a change in them.
 * A null duration becomes an empty text, as the comparison takes texts and numbers.
 */
const comparedTerms = ({ priceCents, quantity, durationDays, enabled }: ComparedTerms) => ({
  价格: toldYuan(priceCents),
  数量: quantity,
  有效天数: durationDays ?? "",
  允许新购买: enabled ? "是" : "否",
});

/** The fields' own limits have held by now. */
function termsOf(form: HTMLElement, type: ProductType, product?: Product) {
  // What is not named here, the metadata and the time, stays in `texts`. An unticked box sends
  // nothing, so `enabled` is undefined and not false.
  const { name = "", priceYuan, quantity, durationDays, sortOrder, enabled, ...texts } = textsOf(form);
  const metadata = recordOf(texts.metadata || "{}");
  // The form for a new product cannot mark the days as required, because that depends on the type
  // chosen in it. The rule is therefore kept here for both forms.
  if (type === "membership" && !durationDays) throw new Error("会员套餐必须填写有效天数");
  // Yuan become cents with rounding: 19.99 * 100 is slightly below 1999, and cutting it off would
  // lose a cent. Days typed for anything but a membership are dropped in favour of null.
  return {
    name,
    priceCents: Math.round(Number(priceYuan) * 100),
    quantity: Number(quantity),
    durationDays: type === "membership" ? Number(durationDays) : null,
    sortOrder: Number(sortOrder),
    enabled: enabled !== undefined,
    metadata,
    ...wishedTime(texts.effectiveAt, product),
  };
}

/**
 * Accepts a JSON object and nothing else, and says in two different messages whether the text
 * could not be parsed or is of the wrong kind.
 */
function recordOf(text: string): Record<string, unknown> {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error("扩展配置必须是正确的 JSON");
  }
  // `instanceof` turns away null, numbers and texts; a list such as [1] is an object too and needs
  // its own check.
  if (!(value instanceof Object) || Array.isArray(value)) throw new Error("扩展配置必须是 JSON 对象");
  return { ...value };
}
