/** A scheme of `Authorization`, or a header of the server's own. */
export type KeyWay = 'Bearer' | 'Api-Key' | 'Key' | 'x-api-key' | 'xi-api-key' | 'x-goog-api-key';

/** What tells an account's server who asks. One without a key, such as a local server's, has no such headers. */
export function accountHeaders(key: string | undefined, way: KeyWay = 'Bearer'): Record<string, string> {
  if (!key) return {};
  return way.startsWith('x') ? { [way]: key } : { Authorization: `${way} ${key}` };
}

/** The same for a ChatGPT plan, with what Codex's login holds. */
export function planHeaders({ token, accountId }: { token: string; accountId?: string }): Record<string, string> {
  return { ...accountHeaders(token), ...(accountId && { 'chatgpt-account-id': accountId }) };
}
