import type { Routes } from "./app";
import type { Sweep } from "./sweep";
import { signUpRoutes } from "./tasks/sign-up";
import { taskListRoutes } from "./tasks/task-list";

/** Every endpoint of the interface, by domain. */
export const routes: Routes[] = [
  // tasks
  taskListRoutes,
  signUpRoutes,
];

/** Every deadline that comes due without anybody asking. */
export const sweeps: Sweep[] = [];
