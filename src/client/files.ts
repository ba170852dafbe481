import { ApiError, errorOf, isForeignPage } from "./api-error";

/** A file comes in one piece and may be large, so it gets more time than a request. */
const PATIENCE_MS = 120_000;

/** Downloads a file, under the name that comes with it. Errors get a Chinese message in place of the browser's. */
export async function fetchFile(address: string, headers: Record<string, string> = {}): Promise<File> {
  const giveUp = new AbortController();
  const timer = setTimeout(() => giveUp.abort(), PATIENCE_MS);
  try {
    const response = await fetch(address, { headers, signal: giveUp.signal });
    if (isForeignPage(response)) throw new Error("a page in place of the file");
    if (response.ok) {
      const file = await response.blob();
      return new File([file], nameIn(response.headers.get("Content-Disposition") ?? ""), { type: file.type });
    }
    const { code = "HTTP_ERROR", message } = errorOf(await response.json().catch(() => null));
    throw new ApiError(message ?? `文件下载失败（${response.status}）`, code, response.status);
  } catch (error) {
    throw error instanceof ApiError ? error : new ApiError("文件下载失败，请检查网络后重试", "NETWORK_ERROR");
  } finally {
    clearTimeout(timer);
  }
}

/** "" for none, or for one that cannot be decoded */
function nameIn(disposition: string): string {
  const [, encoded = ""] = /filename\*=UTF-8''([^;]*)/i.exec(disposition) ?? [];
  const [, plain = ""] = /filename="?([^";]*)/i.exec(disposition) ?? [];
  try {
    return decodeURIComponent(encoded) || plain;
  } catch {
    return plain;
  }
}

/** Hands bytes, or what lies at an address, to the device's downloads. */
export function saveFile(content: Blob | string, fileName: string) {
  const link = document.createElement("a");
  const address = typeof content === "string" ? content : URL.createObjectURL(content);
  Object.assign(link, { href: address, download: fileName, hidden: true });
  // A browser follows a link to another host instead of saving it: the app must not be replaced by a picture.
  if (/^https?:/i.test(address)) Object.assign(link, { target: "_blank", rel: "noopener" });
  document.body.append(link);
  link.click();
  link.remove();
  // An iPhone asks its user first, and reads the file only then.
  if (address !== content) setTimeout(() => URL.revokeObjectURL(address), 40_000);
}
