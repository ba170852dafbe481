import { api } from "../client/api";
import { remote } from "../client/remote";

/** What the user has agreed to, the copies that are kept, and the newest request for deletion. */
export const privacy = remote(() => api("GET /account/privacy"), {
  agreements: [],
  retentionNotice: "",
  dataExports: [],
});
