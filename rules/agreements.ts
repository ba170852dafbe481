type Versions = readonly [string, ...string[]];

/**
 * Every version that was ever published, the newest first. None is taken out: an app that has not been reloaded may still
 * show an older one, and its users register with that. The texts stand in `src/sign-in/agreements.ts`.
 */
const userAgreements: Versions = ["2026-12-31", "2026-08-25"];
const privacyPolicies: Versions = ["2026-12-31", "2026-08-25"];

export const [agreementVersion] = userAgreements;
export const [privacyVersion] = privacyPolicies;

export const arePublished = (userAgreement: string, privacyPolicy: string) =>
  userAgreements.includes(userAgreement) && privacyPolicies.includes(privacyPolicy);
