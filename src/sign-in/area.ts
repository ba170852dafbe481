/*
 * Joins the sign-in gate, invitations, password reset and password question into one area: `start`
 * sets them up, `actions` merges their controls, and `forget` clears the reset and closes the
 * question.
 */
import "./sign-in.css";
import type { Area } from "../client/area";
import { startPasswordProof } from "../client/password-proof";
import { followSignOut, session } from "../client/session";
import { leaveInvitationAddress, startInvitation } from "./invitation";
import { forgetPasswordQuestion, passwordQuestionActions, startPasswordQuestion } from "./password-question";
import { forgetPasswordReset, passwordResetActions, startPasswordReset } from "./password-reset";
import { logoutCurrentAccount, signInActions } from "./sign-in-actions";
import { startSignInGate } from "./sign-in-gate";
import { followTabUser } from "./tab-user";

/** The gate that covers the app while nobody is signed in. */
export const signIn: Area = {
  start() {
    startSignInGate();
    startInvitation();
    startPasswordReset();
    startPasswordQuestion();
    // Passed as a function, so the token can be read when needed and is not fixed at start.
    startPasswordProof(() => session()?.token ?? "");
    followSignOut();
    followTabUser();
    // For somebody already signed in, `register` is cut from the address unless the invitation is
    // his own.
    if (session()) leaveInvitationAddress();
  },
  actions: [...signInActions, ...passwordResetActions, ...passwordQuestionActions],
  forget() {
    forgetPasswordReset();
    forgetPasswordQuestion();
  },
  host: { korvelRealApi: { logout: logoutCurrentAccount } },
};
