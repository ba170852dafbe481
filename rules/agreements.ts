/** The newest version of each document. Its text stands in `src/sign-in/agreements.ts`. */
export const agreementVersion = "2026-12-31";
export const privacyVersion = "2026-12-31";

/**
 * Every version that was ever published: an app that has not been reloaded may still show an older one. Whoever raises a
 * constant adds here the version that it replaces, or nobody can register from such an app.
 */
const published = {
  userAgreement: ["2026-08-25", agreementVersion],
  privacyPolicy: ["2026-08-25", privacyVersion],
};

export function arePublished(userAgreement: string, privacyPolicy: string): boolean {
  return published.userAgreement.includes(userAgreement) && published.privacyPolicy.includes(privacyPolicy);
}
