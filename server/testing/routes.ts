import Fastify, { type RouteOptions } from "fastify";
import * as routes from "../routes";

/** Every route there is, in the words of the framework itself. */
export async function allRoutes(): Promise<RouteOptions[]> {
  const app = Fastify({ exposeHeadRoutes: false });
  app.setValidatorCompiler(() => () => true);
  const found: RouteOptions[] = [];
  app.addHook("onRoute", (route) => void found.push(route));
  for (const part of Object.values(routes)) await app.register(part);
  await app.ready();
  return found;
}
