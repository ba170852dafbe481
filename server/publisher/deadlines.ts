import type { FastifyRequest } from "fastify";
import { deadlinesFirst } from "../tasks/deadlines";
import { upholdLapsedTakedowns } from "./takedown";
import { pauseDueTasks } from "./timed-pauses";

/**
 * Route option of what shows a publisher his tasks: first applies what is due of their sign-ups, takedowns and timed
 * pauses.
 */
export const ownDeadlinesFirst = {
  preHandler: async (request: FastifyRequest) => {
    await deadlinesFirst.preHandler(request);
    if (!request.user) return;
    await upholdLapsedTakedowns(request.server.db, request.user.id);
    await pauseDueTasks(request.server.db, request.user.id);
  },
};
