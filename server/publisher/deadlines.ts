import type { FastifyRequest } from "fastify";
import { deadlinesFirst } from "../tasks/deadlines";
import { upholdLapsedTakedowns } from "./takedown";

/** Route option of what shows a publisher his tasks: besides those of sign-ups, the deadlines of his takedowns. */
export const ownDeadlinesFirst = {
  preHandler: async (request: FastifyRequest) => {
    await deadlinesFirst.preHandler(request);
    if (request.user) await upholdLapsedTakedowns(request.server.db, request.user.id);
  },
};
