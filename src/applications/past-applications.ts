import { applicationStatuses } from "../../contract/statuses";
import { api } from "../backend/api";
import { paged } from "../backend/paged";
import { remote } from "../backend/remote";
import { endings } from "./application-texts";

/** Sign-ups that are over. They are read when their list is looked at. */
export const paidApplications = paged(({ before }) =>
  api("GET /applications/mine", { query: { status: ["approved"], before } }),
);

/** The newest 100 of those that ended without a reward */
export const closedApplications = remote(async () => {
  const status = applicationStatuses.filter((name) => name in endings);
  return (await api("GET /applications/mine", { query: { status } })).items;
}, []);
