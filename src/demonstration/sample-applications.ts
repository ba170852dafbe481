/*
 * Replays short histories of events on the sample tasks and returns the sign-ups that result. A
 * row picks its task by position in demonstrationTasks, so reordering that list gives the rows
 * other tasks. Each sign-up is created at its own past moment, then advance applies the events one
 * by one, in the order written. Before a run_out the deadline is moved to the event's own time.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import type { ApplicationEvent } from "../../rules/applications";
import { addHours } from "../../rules/deadlines";
import { advance, moveDeadline, newApplication } from "./application-steps";
import { demonstrationTasks } from "./sample-tasks";

/**
 * Hours count back from now, so later events have smaller numbers: [2.5, "submit"], [2, "reject"]
 * is a rejection half an hour after the submission.
 */
type Past = [hoursAgo: number, event: ApplicationEvent];

/** Sign-ups of the days before, one for each turn that a worker's way can take. */
export function sampleApplications(): ServerApplication[] {
  // Read once, so that the gaps between the events of all rows are exact.
  const now = new Date();
  const played = (position: number, signedUpHoursAgo: number, ...past: Past[]) => {
    const task = demonstrationTasks[position] as ServerTask;
    const application = newApplication(task, addHours(now, -signedUpHoursAgo));
    for (const [hoursAgo, event] of past) {
      const at = addHours(now, -hoursAgo);
      if (event === "run_out") moveDeadline(application, at);
      advance(application, event, at);
      if (event === "reject") application.rejectionReason = "截图未显示完成时间，请重新截取完整页面";
    }
    return application;
  };
  return [
    played(9, 0.1),
    played(1, 0.3),
    played(5, 0.6),
    played(4, 0.8, [0.2, "submit"]),
    played(8, 1.1, [0.5, "submit"]),
    played(10, 3, [2.5, "submit"], [2, "reject"]),
    played(
      6,
      24,
      [23, "submit"],
      [20, "reject"],
      [15, "submit"],
      [10, "reject"],
      [6, "submit"],
      [1, "reject"],
    ),
    played(11, 30, [29, "submit"], [27, "reject"], [20, "submit"], [18, "reject"]),
    played(7, 26, [25.5, "submit"], [25, "approve"]),
    played(2, 45, [44.8, "cancel"]),
    played(7, 50, [49.5, "submit"], [49, "approve"]),
    played(3, 74, [73, "submit"], [72, "reject"], [48, "run_out"]),
  ];
}
