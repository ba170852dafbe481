import { startAnnouncements } from "./announcements-screen";
import { startAppealPage } from "./appeal-screen";
import { startApplicationsPage } from "./applications-screen";
import { startChatReport } from "./chat-report-screen";
import { startChat } from "./chat-screen";
import { startDetail } from "./detail-screen";
import { startArticles } from "./discover-article";
import { startDiscover } from "./discover-screen";
import { startFavorites } from "./favorites-page";
import { startHall } from "./hall-screen";
import { startHome } from "./home-screen";
import { startNewbieGuide } from "./newbie-guide";
import { startPendingCenter } from "./pending-center-screen";
import { startPictureViewer } from "./picture-viewer";
import { startSignUpPrompt } from "./sign-up-prompts";
import { startStore } from "./store-screen";
import { startSubmitDialogs } from "./submit-dialogs";
import { startTaskMenu } from "./task-menu";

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
