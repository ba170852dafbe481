/*
 * Ties the parts of the task page to the rest of the app as one `Area`. `start` sets the parts up
 * and then follows the changes of the applications. The first change brings the worker back to
 * where he was, and later ones just refresh drafts, proofs and appeals. `forget` undoes this for
 * the next user, and `host` offers functions to a host page under fixed names.
 */
import "./detail.css";
import type { Area } from "../client/area";
import { statusMessage } from "../common/problem";
import { markPlace } from "../shell/place";
import { notify } from "../shell/toast";
import { whenApplicationsChange } from "../tasks/applications";
import { taskAt } from "../tasks/tasks";
import { closeAppealPage, readAppealRecords, startAppealPage } from "./appeal-screen";
import { isDoneForToday, showSteps } from "./apply-button";
import {
  openDetail,
  readShownProof,
  readShownTask,
  refreshTypedTaskSteps,
  resumeWork,
  startDetail,
} from "./detail-screen";
import { setTaskDeviceSettings } from "./device-limit";
import { menuActions } from "./menu-actions";
import { startNewbieGuide } from "./newbie-guide";
import { dropEndedDrafts, followOtherTabs, forgetDrafts } from "./proof-drafts";
import { repeatLimitLabel } from "./repeat-limit";
import { forgetSentProofs } from "./sent-proofs";
import { getTaskAuditSpecialPrompts, setTaskAuditSpecialPrompts, startSignUpPrompt } from "./sign-up-prompts";
import {
  getTaskExampleImageConfig,
  setTaskExampleImages,
  setTaskQrSteps,
  upsertTaskExampleImages,
} from "./step-examples";
import { startSubmitDialogs } from "./submit-dialogs";
import { getTaskMenuPageSettings, setTaskMenuPages } from "./task-info-pages";
import { startTaskMenu } from "./task-menu";
import { signUpFor, workerActions } from "./worker-actions";

/** One task, from the sign-up to the appeal. */
export const detail: Area = {
  start() {
    startDetail();
    startTaskMenu();
    startNewbieGuide();
    startSignUpPrompt();
    startSubmitDialogs();
    startAppealPage();
    followOtherTabs();
    // Comes last, so that the parts have been started before a change of the applications reaches
    // them.
    whenApplicationsChange(followApplications);
  },
  read: readShownTask,
  // At midnight a daily task opens again, and nobody tells the page.
  readNews: () => Promise.all([readShownProof(), readAppealRecords(), isDoneForToday() && readShownTask()]),
  // With the flag down, the next change of the applications resumes work once more, after the
  // drafts and proofs held so far are gone.
  forget() {
    hasResumed = false;
    closeAppealPage();
    forgetDrafts();
    forgetSentProofs();
  },
  actions: [...workerActions, ...menuActions],
  host: {
    korvelCriticalStateSync: {
      // A failed sign-up is told to the worker here, so the promise that the host gets does not
      // reject because of it.
      registerTask: (taskIndex: number) =>
        signUpForHost(taskIndex).catch((error) => notify(statusMessage(error))),
    },
    korvelRepeatLimitLabel: repeatLimitLabel,
    korvelRefreshTypedTaskSteps: refreshTypedTaskSteps,
    getTaskAuditSpecialPrompts,
    setTaskAuditSpecialPrompts,
    getTaskMenuPageSettings,
    setTaskMenuPages,
    setTaskDeviceSettings,
    korvelSetTaskExampleImages: setTaskExampleImages,
    korvelUpsertTaskExampleImages: upsertTaskExampleImages,
    korvelSetTaskQrSteps: setTaskQrSteps,
    korvelGetTaskExampleImageConfig: getTaskExampleImageConfig,
  },
};

/** The worker may be anywhere in the app, and is led to the steps. */
async function signUpForHost(taskIndex: number) {
  // The sign-up is begun before the place is marked, so a move that it makes right away does not
  // count as leaving.
  const signingUp = signUpFor(taskAt(taskIndex));
  const isStillHere = markPlace();
  const application = await signingUp;
  // A worker who has gone elsewhere meanwhile stays where he is, but the host still gets the
  // application.
  if (application && isStillHere()) {
    await openDetail(application.taskId);
    // Has to follow `openDetail`, which scrolls the page to its top.
    showSteps();
  }
  return application;
}

let hasResumed = false;

function followApplications() {
  // The flag goes up without waiting for `resumeWork`, so a second change that arrives while the
  // drafts are being restored does not start it again.
  if (!hasResumed) void resumeWork();
  hasResumed = true;
  dropEndedDrafts();
  void readShownProof();
  void readAppealRecords();
}
