import "./look/tokens.css";
import "./look/components.css";
import "./look/surfaces.css";
import { addActions, startActions } from "./backend/actions";
import { syncAll } from "./backend/synchronise";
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

addActions(workerActions);
startActions();

redraw();
void syncAll();
