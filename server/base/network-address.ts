import { isIPv6 } from "node:net";

/** What limits count by. A home line has one IPv4 address, but all IPv6 addresses that begin with its 64 bits. */
export function networkOf(address: string): string {
  const plain = address.replace(/^::ffff:(?=\d+\.)|%.*/gi, "");
  if (!isIPv6(plain)) return plain;
  // As the host of an address it has one spelling: small letters, no leading zeros.
  const [start = [], end = []] = new URL(`http://[${plain}]`).hostname
    .split("::")
    .map((half) => half.match(/\w+/g) ?? []);
  const groups = [...start, ...Array(8 - start.length - end.length).fill("0"), ...end];
  return `${groups.slice(0, 4).join(":")}::/64`;
}
