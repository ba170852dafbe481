import { HOUR_SECONDS } from "../../rules/promotion";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { stockOf } from "./holdings";

/** A basic server counts top time in hours, and lists what was bought beside what is there. */
supplement({
  "GET /commerce/mine": (reply, sent) =>
    sent && { ...reply, topSeconds: reply.topSeconds ?? stockOf("top", reply) * HOUR_SECONDS },
  async "GET /commerce/records"(reply, sent, { query: { type } }) {
    if (sent) return;
    const { orders } = await api("GET /commerce/mine");
    if (!orders) throw new Error("暂时无法查看购买记录");
    const productType = type === "membership" ? type : `${type}_pack`;
    const bought = orders.filter((order) => order.productType === productType && order.status === "paid");
    const items = bought.map((order) => ({
      id: order.id,
      title: order.productName,
      createdAt: order.createdAt,
      order: { ...order, orderNo: order.id },
    }));
    return { ...reply, items: items.sort((one, other) => (one.createdAt < other.createdAt ? 1 : -1)) };
  },
});
