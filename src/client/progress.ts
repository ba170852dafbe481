/** Is told how much of a request has been sent, from 0 to 1. */
export type OnProgress = (share: number) => void;

/** Like `fetch`, which cannot tell how far a long request has come. */
export function fetchWithProgress(
  address: string,
  { method = "GET", headers, body, signal }: RequestInit & { body?: string },
  onProgress: OnProgress,
): Promise<Response> {
  return new Promise<XMLHttpRequest>((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open(method, address);
    new Headers(headers).forEach((value, name) => void request.setRequestHeader(name, value));
    request.upload.onprogress = ({ loaded, total }) => total > 0 && onProgress(loaded / total);
    request.onload = () => resolve(request);
    request.onerror = request.onabort = reject;
    signal?.addEventListener("abort", () => request.abort());
    request.send(body);
  }).then((request) => {
    const headers = { "Content-Type": request.getResponseHeader("Content-Type") ?? "" };
    return new Response(request.responseText || null, { status: request.status, headers });
  });
}
