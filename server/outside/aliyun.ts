import { createHash, createHmac, randomUUID } from "node:crypto";
import type { AliyunKey } from "../base/outside-settings";
import { askService, readAnswer } from "./ask";

interface Action {
  host: string;
  action: string;
  version: string;
  /** Each action wants its parameters in one of the two places. */
  query?: Record<string, string>;
  form?: Record<string, string>;
}

/** Asks 阿里云 for an action, signed with the operator's key. */
export async function askAliyun<Answer extends object>(
  service: string,
  key: AliyunKey,
  asked: Action,
): Promise<Partial<Answer>> {
  const { address, headers, body } = signedRequest(key, asked);
  // An empty text as a body would get a content type from `fetch` that nobody has signed.
  const request = { method: "POST", headers, ...(body && { body }) };
  return readAnswer<Answer>(service, await askService(service, address, request));
}

/** `ACS3-HMAC-SHA256`. Moment and nonce are given only by the test. */
export function signedRequest(
  { keyId, keySecret }: AliyunKey,
  { host, action, version, query = {}, form = {} }: Action,
  { now = new Date(), nonce = randomUUID() as string } = {},
) {
  const body = listed(form);
  const headers: Record<string, string> = {
    ...(body && { "content-type": "application/x-www-form-urlencoded" }),
    host,
    "x-acs-action": action,
    "x-acs-content-sha256": sha256(body),
    "x-acs-date": now.toISOString().replace(/\.\d+/, ""),
    "x-acs-signature-nonce": nonce,
    "x-acs-version": version,
  };
  const names = Object.keys(headers).join(";"); // in the order of the alphabet, as they are signed
  const lines = Object.entries(headers).map(([name, value]) => `${name}:${value}\n`);
  const request = ["POST", "/", listed(query), lines.join(""), names, sha256(body)].join("\n");
  const signature = createHmac("sha256", keySecret)
    .update(`ACS3-HMAC-SHA256\n${sha256(request)}`)
    .digest("hex");
  const authorization = `ACS3-HMAC-SHA256 Credential=${keyId},SignedHeaders=${names},Signature=${signature}`;
  return { address: `https://${host}/?${listed(query)}`, headers: { ...headers, authorization }, body };
}

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

const listed = (parameters: Record<string, string>) =>
  Object.keys(parameters)
    .sort()
    .map((name) => `${escaped(name)}=${escaped(parameters[name] as string)}`)
    .join("&");

/** `encodeURIComponent` leaves five letters as they are that the signature wants escaped. */
const escaped = (text: string) =>
  encodeURIComponent(text).replace(
    /[!'()*]/g,
    (letter) => `%${letter.charCodeAt(0).toString(16).toUpperCase()}`,
  );
