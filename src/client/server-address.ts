/** The server of a page that is opened from a file, unless the build or its address names another. */
const LOCAL_API_BASE = "http://127.0.0.1:3100/api/v1";

/**
 * A page may name another server with `?api=`, but only one of its own origin, or on this device when it lies there
 * itself: a link must not be able to send a user's password elsewhere, nor to another program on the phone.
 */
export function trustedApiBase(pageAddress: string, builtIn = ""): string {
  const page = new URL(pageAddress);
  const ownOrigin = page.protocol.startsWith("http") ? page.origin : null;
  const fallback = builtIn.replace(/\/+$/, "") || (ownOrigin ? `${ownOrigin}/api/v1` : LOCAL_API_BASE);
  const wanted = page.searchParams.get("api");
  const address = wanted && parsedAddress(wanted, pageAddress);
  if (!address) return fallback;
  const isTrusted =
    /^https?:$/.test(address.protocol) &&
    /\/api\/v1\/?$/.test(address.pathname) &&
    (address.origin === ownOrigin || (isOnThisDevice(address) && (!ownOrigin || isOnThisDevice(page))));
  return isTrusted ? address.origin + address.pathname.replace(/\/$/, "") : fallback;
}

export function isOnThisDevice({ hostname }: URL): boolean {
  return ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
}

/** An address that may come from outside; null when it is none. */
export function parsedAddress(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}

/** Only who runs the server on this device can do something about its port. */
export function unreachableText(address: string): string {
  return isOnThisDevice(new URL(address, location.href))
    ? "无法连接后端，请确认 3100 端口正在运行"
    : "无法连接服务器，请检查网络后重试";
}
