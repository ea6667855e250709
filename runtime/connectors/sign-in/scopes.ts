import type { McpAuthRequired } from '../mcp/mcp-errors.ts';
import type { SignInTarget } from './discovery/discover.ts';
import { wordsOf } from './grants/token-request.ts';

const maxScopes = 100;
const maxScopeChars = 200;
/** With it, a server gives a refresh token. */
export const offlineAccess = 'offline_access';

/** What the app asks for, else all that it knows. More access is asked for on top of what was granted. */
export function scopesToAsk(
  { status, scope }: McpAuthRequired,
  { scopesSupported = [], server }: SignInTarget,
  granted: readonly string[] = [],
): string[] {
  const asked = wordsOf(scope).filter((one) => one.length <= maxScopeChars);
  const scopes = new Set(asked.length > 0 ? asked : scopesSupported);
  if (status === 403) for (const one of granted) scopes.add(one);
  if (scopes.size > 0 && server.scopesSupported?.includes(offlineAccess)) scopes.add(offlineAccess);
  return [...scopes].slice(0, maxScopes);
}
