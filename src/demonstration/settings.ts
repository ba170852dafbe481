/*
 * Answers the account settings requests from the local account record. Sessions and privacy have
 * fixed, empty replies, while the preferences are read from the record and written back to it.
 */
import type { ChangePreferences, ListSessions, ReadPreferences } from "../../contract/account";
import type { Reply } from "../../contract/endpoint";
import type { ReadPrivacy } from "../../contract/privacy";
import type { SimulatedRequest } from "../client/demonstration";
import { accountRecord, saveAccount } from "./account";

/**
 * Reads the record anew on each call, so the reply after a change holds what was saved.
 */
const preferencesReply = () => ({ preferences: accountRecord().preferences });

/** Without a server there is no password, no session and nothing to copy or delete. */
export const settingsAnswers = {
  "GET /auth/sessions": (): Reply<typeof ListSessions> => ({ items: [] }),
  "GET /account/privacy": (): Reply<typeof ReadPrivacy> => ({
    agreements: [],
    retentionNotice: "",
    dataExports: [],
  }),
  "GET /notification-preferences": (): Reply<typeof ReadPreferences> => preferencesReply(),
  "PUT /notification-preferences": ({ body }: SimulatedRequest<typeof ChangePreferences>) => {
    // Accepts the changes either under their own key or as the whole body. They are laid over the
    // saved preferences, so one that is not mentioned keeps its value.
    saveAccount({ preferences: { ...accountRecord().preferences, ...(body.changes ?? body) } });
    return preferencesReply();
  },
};
