import "./look/look.css";
import { startActions } from "./backend/actions";
import { applicationActions } from "./backend/application-actions";
import { messageActions } from "./backend/message-actions";
import { startOutsideSteps } from "./backend/outside-steps";
import { personalActions } from "./backend/personal-actions";
import { signInActions } from "./backend/sign-in-actions";
import { startSignInGate } from "./backend/sign-in-gate";
import { socialActions } from "./backend/social-actions";
import { startSynchronisation } from "./backend/synchronise";
import { walletActions } from "./backend/wallet-actions";
import { wechatActions } from "./backend/wechat-actions";
import { workerActions } from "./backend/worker-actions";
import { startDemonstration } from "./demonstration";
import { startMarketplace } from "./marketplace/start";
import { entryActions } from "./mine/entries";
import { startMine } from "./mine/start";
import { publishHostInterface } from "./shell/host-interface";
import { startMineSheet } from "./shell/mine-sheet";
import { startPreview } from "./shell/preview";
import { redraw } from "./shell/redraw";
import { startTabs } from "./shell/tabs";

if (__DEMONSTRATION__) startDemonstration();
publishHostInterface();

startPreview();
startTabs();
startMineSheet();

startSignInGate();
startMarketplace();
startMine();

startActions([
  ...signInActions,
  ...workerActions,
  ...applicationActions,
  ...messageActions,
  ...socialActions,
  ...personalActions,
  ...wechatActions,
  ...walletActions,
  ...entryActions,
]);
startOutsideSteps();

redraw();
startSynchronisation();
