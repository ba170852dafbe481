import { isIPv6 } from "node:net";

/**
 * The key for rate limits: an IPv4 address, or an IPv6 address's /56, because a household has all of that. A client who
 * has hung up has no address.
 */
export function networkOf(address = ""): string {
  const plain = address.replace(/^::ffff:(?=\d+\.)|%.*/gi, "");
  if (!isIPv6(plain)) return plain;
  // The URL parser normalises it: lower case, no leading zeros.
  const [start = [], end = []] = new URL(`http://[${plain}]`).hostname
    .split("::")
    .map((half) => half.match(/\w+/g) ?? []);
  const groups = [...start, ...Array(8 - start.length - end.length).fill("0"), ...end];
  const [first, second, third, fourth] = groups;
  const household = (Number.parseInt(fourth, 16) & 0xff00).toString(16);
  return `${first}:${second}:${third}:${household}::/56`;
}
