import { taskDisplayNo } from "../marketplace/tasks";

/** What the app offers to the page or phone shell that holds it. Inside the app nothing calls these. */
const hostInterface = {
  /** False only in the build that runs without a server. */
  __kvlRealBackendMode: !__DEMONSTRATION__,
  korvelTaskDisplayNo: taskDisplayNo,
};

export function publishHostInterface() {
  Object.assign(window, hostInterface);
}
