import "./look/tokens.css";
import "./look/components.css";
import "./look/surfaces.css";
import "./look/chat.css";
import { addActions, startActions } from "./backend/actions";
import { messageActions } from "./backend/message-actions";
import { signInActions, startSignInForm } from "./backend/sign-in-actions";
import { startSignInGate } from "./backend/sign-in-gate";
import { startSynchronisation } from "./backend/synchronise";
import { workerActions } from "./backend/worker-actions";
import { startChatReport } from "./marketplace/chat-report-screen";
import { startChat } from "./marketplace/chat-screen";
import { startHall } from "./marketplace/hall-screen";
import { startMessageCenter } from "./mine/message-center";
import { startServicePage } from "./mine/service-page";
import { publishHostInterface } from "./shell/host-interface";
import { startPreview } from "./shell/preview";
import { redraw } from "./shell/redraw";
import { startTabs } from "./shell/tabs";

publishHostInterface();
startPreview();
startTabs();
startHall();
startSignInGate();
startSignInForm();
startChat();
startChatReport();
startServicePage();
startMessageCenter();

addActions(signInActions);
addActions(workerActions);
addActions(messageActions);
startActions();

redraw();
startSynchronisation();
