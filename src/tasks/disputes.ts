/*
 * Keeps the order disputes of direction "all", an empty list until read.
 */
import { api } from "../backend/api";
import { remote } from "../backend/remote";

export const orderDisputes = remote(
  async () => (await api("GET /order-disputes", { query: { direction: "all" } })).items,
  [],
);
