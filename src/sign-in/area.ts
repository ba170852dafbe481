import "./sign-in.css";
import type { Area } from "../backend/area";
import { logoutCurrentAccount, signInActions } from "./sign-in-actions";
import { startSignInGate } from "./sign-in-gate";

/** The gate that covers the app while nobody is signed in. */
export const signIn: Area = {
  start: startSignInGate,
  actions: signInActions,
  host: { korvelRealApi: { logout: logoutCurrentAccount } },
};
