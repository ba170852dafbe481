/*
 * Starts the marketplace's screens, from finding a task to chatting with other people, by calling
 * the start function of each in turn. It keeps no state and passes nothing from one screen to the
 * next.
 */
import { startApplicationsPage } from "../applications/applications-screen";
import { startFavorites } from "../applications/favorites-page";
import { startChatReport } from "../chat/chat-report-screen";
import { startChat } from "../chat/chat-screen";
import { startAppealPage } from "../detail/appeal-screen";
import { startDetail } from "../detail/detail-screen";
import { startNewbieGuide } from "../detail/newbie-guide";
import { startSignUpPrompt } from "../detail/sign-up-prompts";
import { startSubmitDialogs } from "../detail/submit-dialogs";
import { startTaskMenu } from "../detail/task-menu";
import { startArticles } from "../discover/discover-article";
import { startDiscover } from "../discover/discover-screen";
import { startStore } from "../discover/store-screen";
import { startAnnouncements } from "../hall/announcements-screen";
import { startHall } from "../hall/hall-screen";
import { startHome } from "../hall/home-screen";
import { startPendingCenter } from "../hall/pending-center-screen";
import { startPictureViewer } from "../shell/picture-viewer";

/**
 * The calls run one after another in the same turn, and their results are neither awaited nor
 * used. If one of them throws, those after it do not run, so an error in an early screen also
 * leaves the later ones without their start.
 */
export function startMarketplace() {
  // Where tasks are found
  startHome();
  startAnnouncements();
  startHall();
  startPendingCenter();
  startFavorites();

  // One task, from the sign-up to the appeal
  startDetail();
  startTaskMenu();
  startNewbieGuide();
  startSignUpPrompt();
  startSubmitDialogs();
  startPictureViewer();
  startApplicationsPage();
  startAppealPage();

  // Other people
  startDiscover();
  startArticles();
  startStore();
  startChat();
  startChatReport();
}
