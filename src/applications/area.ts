/*
 * Joins the sign-up, browsing history and favorites screens into one area, with their start,
 * actions, entries and host functions.
 */
import type { Area } from "../client/area";
import { applicationActions } from "./application-actions";
import { openApplicationsPage, showApplication, startApplicationsPage } from "./applications-screen";
import { startBrowsingHistory } from "./browsing-history";
import { openFavorites, startFavorites } from "./favorites-page";
import { applicationsForHosts } from "./for-hosts";

/** The tasks that a worker has signed up for, looked at or kept. */
export const applications: Area = {
  start() {
    startApplicationsPage();
    startBrowsingHistory();
    startFavorites();
  },
  actions: applicationActions,
  entries: {
    // Wrapped so that nothing passed to the entry is taken for a status.
    applications: () => openApplicationsPage(),
    // Without an id there is no sign-up to turn to, so the last tab opens.
    application: ({ id }) => (id ? showApplication(id) : openApplicationsPage()),
    favorites: openFavorites,
  },
  host: {
    korvelOpenApplicationsPage: openApplicationsPage,
    korvelCriticalStateSync: { getApplications: applicationsForHosts },
  },
};
