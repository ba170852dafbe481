import "./activities.css";
import type { Area } from "../client/area";
import { openActivities, startActivities } from "./activity-list";
import { refundYearlyFee } from "./refund";

/** 官方活动: what the platform gives away. */
export const activities: Area = {
  start: startActivities,
  actions: [{ control: "[data-kvl-official-refund-confirm]", run: refundYearlyFee }],
  entries: { "official-activities": openActivities },
};
