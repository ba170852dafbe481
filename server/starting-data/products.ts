/*
 * Builds the products on sale as versions keyed by product id. product() supplies the common
 * fields and also serves memberships.ts, while the packs here come from short tables of quantity
 * and yuan.
 */
import type { ConfiguredProduct } from "../holdings/configured-product";
import type { FirstVersion } from "./first-versions";

type NewProduct = Omit<ConfiguredProduct, "version" | "enabled" | "metadata">;

export function product(id: string, values: NewProduct): FirstVersion {
  const data: ConfiguredProduct = { version: 1, enabled: true, metadata: {}, ...values };
  return { type: "product", key: id, data };
}

/**
 * The quantity becomes part of the id, so it must be unique within a table: [10, 5] gives
 * refresh-10 at 500 cents.
 */
const refreshes: [quantity: number, yuan: number][] = [
  [10, 5],
  [25, 10],
  [70, 25],
  [150, 50],
  [320, 100],
  [700, 200],
];
const topHours: [quantity: number, yuan: number][] = [
  [1, 5],
  [10, 45],
  [50, 210],
  [200, 760],
];

/**
 * Refresh packs sort from 10 and top packs from 20, so an eleventh refresh pack would share a
 * place with the first top pack.
 */
export const products: FirstVersion[] = [
  ...refreshes.map(([quantity, yuan], position) =>
    product(`refresh-${quantity}`, {
      type: "refresh_pack",
      name: `刷新包${quantity}次`,
      quantity,
      priceCents: yuan * 100,
      durationDays: null,
      sortOrder: 10 + position,
    }),
  ),
  ...topHours.map(([quantity, yuan], position) =>
    product(`top-${quantity}`, {
      type: "top_pack",
      name: `置顶包${quantity}小时`,
      quantity,
      priceCents: yuan * 100,
      durationDays: null,
      sortOrder: 20 + position,
    }),
  ),
];
