import "./frame/frame.css";
import "./frame/parts.css";
import type { Area } from "../backend/area";
import { closeConsole, startConsole } from "./frame/console";
import { startDrawer } from "./frame/drawer";
import { startPages } from "./frame/page";
import { openMode, startNavigation } from "./pages";

/** The console from which administrators run the platform. It keeps nothing: every page reads afresh. */
export const admin: Area = {
  start() {
    startConsole();
    startPages();
    startDrawer();
    startNavigation();
  },
  actions: [],
  entries: { admin: () => openMode("overview") },
  forget: closeConsole,
};
