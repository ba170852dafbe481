import type { ProductType } from "../../contract/commerce";

/** A version of a product, under its id. */
export interface ConfiguredProduct {
  type: ProductType;
  name: string;
  version: number;
  enabled: boolean;
  priceCents: number;
  /** refreshes, or top hours */
  quantity: number;
  /** only of memberships */
  durationDays: number | null;
  sortOrder: number;
  metadata: Record<string, unknown>;
}
