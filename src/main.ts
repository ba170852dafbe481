import "./look/tokens.css";
import "./look/components.css";
import "./look/surfaces.css";
import { addActions, startActions } from "./backend/actions";
import { signInActions, startSignInForm } from "./backend/sign-in-actions";
import { startSignInGate } from "./backend/sign-in-gate";
import { startSynchronisation } from "./backend/synchronise";
import { workerActions } from "./backend/worker-actions";
import { startHall } from "./marketplace/hall-screen";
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

addActions(signInActions);
addActions(workerActions);
startActions();

redraw();
startSynchronisation();
