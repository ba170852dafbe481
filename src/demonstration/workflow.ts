import type { ServerApplication } from "../../contract/applications";
import type { OrderDispute } from "../../contract/disputes";
import { refusal } from "../client/demonstration";
import { type Kept, keep, readKept } from "./kept";
import { published } from "./publisher";
import { sampleApplications } from "./sample-applications";
import { demonstrationTasks } from "./sample-tasks";

/** The worker's sign-ups and appeals, as they are stored on this device. */
interface Workflow {
  /** Newest first */
  applications: ServerApplication[];
  disputes: OrderDispute[];
}

const WORKFLOW_KEY = "korvel-member-review-workflow-v1";
const kept: Kept<Workflow> = {};

export function workflow(): Workflow {
  kept.record ??= readWorkflow();
  if (!kept.record) {
    kept.record = { applications: sampleApplications(), disputes: [] };
    saveWorkflow();
  }
  return kept.record;
}

/** The tasks never change, so a sign-up is kept without its copy of one. */
export function saveWorkflow() {
  const { applications, disputes } = workflow();
  keep(WORKFLOW_KEY, {
    applications: applications.map(({ taskSnapshot: _task, ...application }) => application),
    disputes,
  });
}

function readWorkflow(): Workflow | undefined {
  const stored = readKept(WORKFLOW_KEY, kept) as Partial<Workflow> | null;
  if (!Array.isArray(stored?.applications) || !Array.isArray(stored.disputes)) return;
  const tasks = [...demonstrationTasks, ...published().tasks];
  const applications = stored.applications.flatMap((application) => {
    const taskSnapshot = tasks.find(({ id }) => id === application?.taskId);
    return taskSnapshot ? [{ ...application, taskSnapshot }] : [];
  });
  // A dispute about a task that is gone can be neither shown nor decided.
  const isKnown = (dispute: OrderDispute) => applications.some(({ id }) => id === dispute?.applicationId);
  return { applications, disputes: stored.disputes.filter(isKnown) };
}

export function storedApplication(id: string): ServerApplication {
  const application = workflow().applications.find((application) => application.id === id);
  if (!application) throw refusal("提交记录不存在");
  return application;
}
