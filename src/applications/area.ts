import type { Area } from "../backend/area";
import { applicationActions } from "./application-actions";
import { openApplicationsPage, startApplicationsPage } from "./applications-screen";
import { openFavorites, startFavorites } from "./favorites-page";

/** The tasks that a worker has signed up for, looked at or kept. */
export const applications: Area = {
  start() {
    startApplicationsPage();
    startFavorites();
  },
  actions: applicationActions,
  entries: { applications: () => openApplicationsPage(), favorites: openFavorites },
  host: { korvelOpenApplicationsPage: openApplicationsPage },
};
