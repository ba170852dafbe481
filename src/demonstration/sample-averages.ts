import { demonstrationTasks } from "./sample-tasks";

/** For each sample task, in their order: how long its reviews take on average, and its workers. */
const averages: [review: string, usageMinutes: number][] = [
  ["15分钟", 6],
  ["8分钟", 5],
  ["25分钟", 12],
  ["2小时", 4],
  ["12分钟", 3],
  ["10分钟", 2],
  ["5小时", 15],
  ["3小时", 4],
  ["20分钟", 8],
  ["6分钟", 2],
  ["18分钟", 5],
  ["4小时", 7],
];

/** Empty for any other task */
export const sampleAverages = (taskId: string) =>
  averages[demonstrationTasks.findIndex(({ id }) => id === taskId)] ?? [];
