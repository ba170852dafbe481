import "./mine.css";
import type { Area } from "../client/area";
import { startMineTab } from "./mine-screen";

/** The tab 我的: who I am, and the way to everything that is mine. */
export const mine: Area = { start: startMineTab };
