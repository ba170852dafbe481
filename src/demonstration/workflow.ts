import type { ServerApplication } from "../../contract/applications";
import type { OrderDispute } from "../../contract/disputes";
import { refusal } from "../client/demonstration";
import { readStoredJson, store } from "../common/storage";
import { sampleApplications } from "./sample-applications";
import { demonstrationTasks } from "./sample-tasks";

/** The worker's sign-ups and appeals, as they are stored on this device. */
interface Workflow {
  /** Newest first */
  applications: ServerApplication[];
  disputes: OrderDispute[];
}

const WORKFLOW_KEY = "korvel-member-review-workflow-v1";
let current: Workflow | null = null;

export function workflow(): Workflow {
  current ??= readWorkflow();
  if (!current) {
    current = { applications: sampleApplications(), disputes: [] };
    saveWorkflow();
  }
  return current;
}

/** The tasks never change, so a sign-up is kept without its copy of one. */
export function saveWorkflow() {
  const withoutTask = (key: string, value: unknown) => (key === "taskSnapshot" ? undefined : value);
  store(WORKFLOW_KEY, JSON.stringify(workflow(), withoutTask));
}

function readWorkflow(): Workflow | null {
  const stored = readStoredJson(WORKFLOW_KEY) as Partial<Workflow> | null;
  if (!Array.isArray(stored?.applications) || !Array.isArray(stored.disputes)) return null;
  const applications = stored.applications.flatMap((application) => {
    const taskSnapshot = demonstrationTasks.find(({ id }) => id === application?.taskId);
    return taskSnapshot ? [{ ...application, taskSnapshot }] : [];
  });
  return { applications, disputes: stored.disputes };
}

export function storedApplication(id: string): ServerApplication {
  const application = workflow().applications.find((application) => application.id === id);
  if (!application) throw refusal("提交记录不存在");
  return application;
}
