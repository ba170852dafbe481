/** Answers the app's requests when it runs without a server. */
export async function answer(method: string, path: string, _body: unknown): Promise<unknown> {
  throw new Error(`${method} ${path}`);
}
