import "./look/look.css";
import { applicationActions } from "./applications/application-actions";
import { startActions } from "./backend/actions";
import { startOutsideSteps } from "./backend/outside-steps";
import { startSynchronisation } from "./backend/synchronise";
import { messageActions } from "./chat/message-actions";
import { startDemonstration } from "./demonstration/area";
import { workerActions } from "./detail/worker-actions";
import { socialActions } from "./discover/social-actions";
import { publishHostInterface } from "./host/host-interface";
import { startMarketplace } from "./marketplace/start";
import { startMine } from "./mine/start";
import { personalActions } from "./personal/personal-actions";
import { wechatActions } from "./personal/wechat-actions";
import { entryActions } from "./shell/entries";
import { startMineSheet } from "./shell/mine-sheet";
import { startPreview } from "./shell/preview";
import { redraw } from "./shell/redraw";
import { startTabs } from "./shell/tabs";
import { signInActions } from "./sign-in/sign-in-actions";
import { startSignInGate } from "./sign-in/sign-in-gate";
import { walletActions } from "./wallet/wallet-actions";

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
