import type { ServerApplication } from "../../contract/applications";
import { applicationStatuses } from "../../contract/statuses";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { remote } from "../client/remote";
import { longList } from "../shell/long-list";
import { endings } from "./application-texts";

export const applicationRows = longList();

/** Sign-ups that are over. They are read when their list is looked at. */
export const paidApplications = paged(
  ({ before }) => api("GET /applications/mine", { query: { status: ["approved"], before } }),
  { rowsInSight: applicationRows.rowsInSight, retries: true },
);

export const closedAt = ({ reviewedAt, registeredAt }: ServerApplication) => reviewedAt ?? registeredAt;

/** The newest 100 of those that ended without a reward, the last to end first */
export const closedApplications = remote(async () => {
  const status = applicationStatuses.filter((name) => name in endings);
  const { items } = await api("GET /applications/mine", { query: { status } });
  return items.sort((a, b) => Date.parse(closedAt(b)) - Date.parse(closedAt(a)));
}, []);
