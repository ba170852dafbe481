/*
 * Plugs the posting of a task into the client as one area: starting wires up the screens and their
 * listeners, the entry opens the choice of a type, and the reading hooks take up a kept form and
 * settle what was sent. Forgetting drops the forms and the state of resuming together.
 */
import "./publishing.css";
import type { Area } from "../client/area";
import { inTime } from "../client/drafts";
import { whenPublisherRechargeEnds } from "../wallet/publisher-recharge";
import { startFaults } from "./faults";
import { forHosts } from "./for-hosts";
import { startForm } from "./form-screen";
import { startIdentityGate } from "./identity-gate";
import { followOtherTabs, forgetForms } from "./kept-forms";
import { startNameLibrary } from "./name-library";
import { startRegionPicker } from "./region-picker";
import { finishSentElsewhere, settleSubmissions } from "./sent-forms";
import { startStepSheets } from "./step-sheets";
import { returnFromRecharge, submitAction } from "./submission";
import { openTypePage, startTypePage } from "./type-page";
import { copyAction, deleteAction, forgetResuming, resumeForm, startCorrecting } from "./ways-in";

/** Posting a task: from the choice of its type to the payment that hands it to the platform. */
export const publishing: Area = {
  start() {
    startTypePage();
    startIdentityGate();
    startForm();
    startFaults();
    startNameLibrary();
    startRegionPicker();
    startStepSheets();
    startCorrecting();
    followOtherTabs(finishSentElsewhere);
    whenPublisherRechargeEnds(returnFromRecharge);
  },
  actions: [submitAction, copyAction, deleteAction],
  entries: { publish: openTypePage },
  // The form is resumed before submissions are settled, and a rejection of the first step skips
  // the second. News settles alone, so it never resumes a form.
  read: () => inTime(resumeForm()).then(settleSubmissions),
  readNews: settleSubmissions,
  forget() {
    forgetForms();
    forgetResuming();
  },
  host: forHosts,
};
