import type { Id } from "../../contract/common";
import type { Body, Endpoint, Params } from "../../contract/endpoint";
import { copyOf } from "../common/copy-of";
import { randomHex } from "../common/random-hex";
import { ApiError } from "./api-error";

/**
 * In place of a server: `src/demonstration/` keeps its records on this device and answers each request by
 * its contract, so that every screen works unchanged.
 */
export async function simulate(method: string, path: string, body: unknown): Promise<unknown> {
  const [address = "", query] = path.split("?");
  for (const [endpoint, reply] of table) {
    const match = endpoint.exec(`${method} ${address}`);
    if (!match) continue;
    const id = decodeURIComponent(match.slice(1).pop() ?? "");
    // A copy, as from a network: the app may not change the records themselves.
    return copyOf(
      reply({ id, address, body: copyOf(body), query: new URLSearchParams(query) } as never) ?? {},
    );
  }
  throw refusal("演示没有连接服务器，不支持此操作");
}

/** The request, as a simulated endpoint gets it. */
export interface SimulatedRequest<E extends Endpoint = Endpoint> {
  id: Params<E> extends { id: infer RecordId } ? RecordId : undefined;
  address: string;
  body: Body<E>;
  query: URLSearchParams;
}

type Answer = (asked: never) => unknown;

const table: [endpoint: RegExp, answer: Answer][] = [];

/** By endpoint: "GET /tasks/:id". Of several ids in an address, an answer is given the last. */
export function addAnswers(answers: Record<string, Answer>) {
  for (const [endpoint, reply] of Object.entries(answers)) {
    table.push([new RegExp(`^${endpoint.replace(/:\w+/g, "([^/]+)")}$`), reply]);
  }
}

/** Of the publisher's samples. Stored records that began with others are replaced. */
export const SEED_VERSION = 9;

export const refusal = (message: string, status = 409) => new ApiError(message, "DEMONSTRATION", status);

export const newId = <Kind extends string>() => randomHex(8) as Id<Kind>;
