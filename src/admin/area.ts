/*
 * Puts the administrators' console together as one area that the client can start, read and close.
 * Loading it brings in the styles and, through the first import, registers the supplements that
 * fill gaps in the admin replies. Starting it lets the frame and the pages set themselves up,
 * while the pages' own action lists are flattened into a single one. The entry opens the overview,
 * and both kinds of reading refresh the withdrawals.
 */
import "./basic-server";
import "./frame/frame.css";
import "./frame/parts.css";
import "./frame/records.css";
import "./overview/overview.css";
import "./queues/queues.css";
import type { Area } from "../client/area";
import { benefitActions } from "./catalog/benefits-page";
import { productActions, startCatalog } from "./catalog/products-page";
import { contentActions, startContentPage } from "./content/content-page";
import { startFinance } from "./finance/finance-page";
import { closeConsole, startConsole } from "./frame/console";
import { startDrawer } from "./frame/drawer";
import { startPages } from "./frame/page";
import { startQuestions } from "./frame/questions";
import { inventoryActions, startInventory } from "./holdings/inventory-page";
import { membershipActions, startMemberships } from "./holdings/memberships-page";
import { noticeActions, startNotices } from "./overview/notices";
import { startOverview } from "./overview/overview-page";
import { startSearch } from "./overview/search-page";
import { openMode, startNavigation } from "./pages";
import { complaintActions } from "./queues/complaints";
import { listingActions } from "./queues/listings";
import { refreshWithdrawals } from "./queues/queues";
import { startQueues } from "./queues/queues-page";
import { takedownActions } from "./queues/takedowns";
import { withdrawalActions } from "./queues/withdrawals";
import { startTickets, ticketDrawerActions } from "./support/ticket-drawer";
import { startAudit } from "./system/audit-page";
import { configurationActions, startConfiguration } from "./system/configuration-page";
import { startHealth } from "./system/health-page";
import { startTaskDetail } from "./tasks/task-detail";
import { accountReviewActions } from "./users/account-reviews";
import { dispositionActions, startDispositions } from "./users/dispositions";
import { startUserDetail } from "./users/user-detail";

/** The console from which administrators run the platform. It keeps only what is typed: every page reads afresh. */
export const admin: Area = {
  // Begins with what the pages share, namely the console, the paging, the drawer, the questions
  // and the navigation, and goes on to the single pages. A new page needs its start function
  // called here and, if it has actions, its list spread below; with one of the two forgotten, part
  // of its controls stays dead.
  start() {
    startConsole();
    startPages();
    startDrawer();
    startQuestions();
    startNavigation();
    startOverview();
    startSearch();
    startNotices();
    startUserDetail();
    startDispositions();
    startTaskDetail();
    startQueues();
    // Covers the benefits page too: its click on a change record looks for the list in the
    // products page first and then in the benefits page. That is why no start function for
    // benefits stands here.
    startCatalog();
    startContentPage();
    startFinance();
    startInventory();
    startMemberships();
    startTickets();
    startAudit();
    startConfiguration();
    startHealth();
  },
  actions: [
    ...noticeActions,
    ...accountReviewActions,
    ...dispositionActions,
    ...listingActions,
    ...takedownActions,
    ...complaintActions,
    ...withdrawalActions,
    ...benefitActions,
    ...productActions,
    ...contentActions,
    ...inventoryActions,
    ...membershipActions,
    ...ticketDrawerActions,
    ...configurationActions,
  ],
  entries: { admin: () => openMode("overview") },
  read: refreshWithdrawals,
  readNews: refreshWithdrawals,
  forget: closeConsole,
};
