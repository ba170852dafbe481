import { demonstrationTasks } from "./sample-tasks";

/** For each sample task, in their order: how long its reviews take on average and its workers, and its rank. */
const figures: [review: string, usageMinutes: number, weight: number, isSimple: boolean][] = [
  ["15分钟", 6, 92, false],
  ["1分钟", 8, 96, false],
  ["12分钟", 10, 90, false],
  ["2小时", 5, 84, true],
  ["8分钟", 4, 88, true],
  ["10分钟", 3, 86, true],
  ["3小时", 12, 94, false],
  ["45分钟", 6, 72, true],
  ["6分钟", 5, 82, true],
  ["5分钟", 7, 91, true],
  ["10分钟", 8, 87, true],
  ["90分钟", 4, 83, true],
];

/** Empty for any other task */
export const sampleFigures = (taskId: string) =>
  figures[demonstrationTasks.findIndex(({ id }) => id === taskId)] ?? [];
