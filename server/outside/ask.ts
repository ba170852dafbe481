import { ServiceFault } from "../base/outages";

/** For the whole answer: one that comes letter by letter takes no longer. */
const GIVEN_UP_MS = 3000;

/** Any answer is read, whatever its status: refusals are told in it. */
export async function askService(
  service: string,
  address: string,
  request: RequestInit = {},
): Promise<Buffer> {
  try {
    const reply = await fetch(address, { ...request, signal: AbortSignal.timeout(GIVEN_UP_MS) });
    return Buffer.from(await reply.arrayBuffer());
  } catch (error) {
    const { code, name } = ((error as Error).cause ?? error) as NodeJS.ErrnoException;
    throw new ServiceFault(service, typeof code === "string" ? code : name);
  }
}

/** What a service says in JSON. A page, such as a proxy's, is a fault of the service. */
export function readAnswer<Answer extends object>(service: string, answer: Buffer | string): Partial<Answer> {
  try {
    const value = JSON.parse(String(answer));
    if (value instanceof Object) return value;
  } catch {
    // Neither is repeated: an answer can hold names and numbers.
  }
  throw new ServiceFault(service, "an answer that is none");
}

/** A refusal's code as a fault. What else may stand in its place is not for the log. */
export const refusedBy = (service: string, code: unknown) =>
  new ServiceFault(service, /^[\w.-]{1,60}$/.test(`${code}`) ? `${code}` : "a refusal without a code");
