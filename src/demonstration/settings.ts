import type { ListSessions, ReadPreferences, ReplacePreferences } from "../../contract/account";
import type { Reply } from "../../contract/endpoint";
import type { ReadPrivacy } from "../../contract/privacy";
import { defaultPreferences } from "../../rules/preferences";
import type { Asked } from "../backend/demonstration";

/** They last as long as the page. */
let preferences = defaultPreferences;

/** Without a server there is no password, no session and nothing to copy or delete. */
export const settingsAnswers = {
  "GET /auth/sessions": (): Reply<typeof ListSessions> => ({ items: [] }),
  "GET /account/privacy": (): Reply<typeof ReadPrivacy> => ({
    agreements: [],
    retentionNotice: "",
    dataExports: [],
  }),
  "GET /notification-preferences": (): Reply<typeof ReadPreferences> => ({ preferences }),
  "PUT /notification-preferences": ({ body }: Asked<typeof ReplacePreferences>) => {
    preferences = body;
    return { preferences };
  },
};
