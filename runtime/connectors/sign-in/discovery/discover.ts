import { OstrelError } from '../../../../common/errors.ts';
import { loopbackHosts } from '../../../../common/models/providers.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { parseSafeUrl, type UrlReach } from '../../../net/outgoing/safe-url.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import { OAuthUnsupported } from '../../mcp/mcp-errors.ts';
import { isWithin } from '../grants/app-grants.ts';
import { type AuthServer, insecureAddress, readAuthServer } from './auth-server.ts';
import { readDocument, shortStrings } from './read-document.ts';

const maxServers = 3;

/** Where the person signs in to an app, and for what. */
export interface SignInTarget {
  /** The address that the granted token is for. */
  resource: string;
  server: AuthServer;
  /** Those that the app itself names. */
  scopesSupported?: string[];
}

interface App {
  resourceUrl: string;
  /** As in the app's `McpHttpTarget`. */
  home?: string;
  /** Named by the answer that asked for the sign-in. */
  resourceMetadata?: string;
}

export async function discover(fetch: ModelFetch, { resourceUrl, home, resourceMetadata }: App): Promise<SignInTarget> {
  const url = parseSafeUrl(resourceUrl.replace(/#.*/s, ''), home ? { home } : 'this-pc') ?? insecureAddress();
  const { origin, search } = url;
  const path = withoutEnd(url.pathname, /\//);
  const reader = { fetch, reach: reachOf(url, home) };
  const isSafe = (address: string) => parseSafeUrl(address, reader.reach) !== undefined;

  const wellKnown = `${origin}/.well-known/oauth-protected-resource`;
  const addresses = resourceMetadata ? [resourceMetadata] : path ? [wellKnown + path, wellKnown] : [wellKnown];
  if (!addresses.every(isSafe)) insecureAddress();
  const document = await readDocument(reader, addresses);
  const resource =
    document?.resource === undefined ? origin + path + search : ownResource(document.resource, url, reader.reach);

  const named = shortStrings(document?.authorization_servers)?.filter(isSafe).slice(0, maxServers) ?? [];
  for (const issuer of named.length > 0 ? named : [origin]) {
    const server = await readAuthServer(reader, issuer);
    if (server) return { resource, server, scopesSupported: shortStrings(document?.scopes_supported) };
  }
  throw new OAuthUnsupported();
}

/** A remote app may not lead the sign-in onto this PC or into its network. */
function reachOf({ hostname }: URL, home: string | undefined): UrlReach {
  if (home) return { home };
  return loopbackHosts.includes(hostname) ? 'this-pc' : 'public';
}

/** The details may be those of a whole site, but not of another one: its token would go there. */
function ownResource(named: unknown, app: URL, reach: UrlReach): string {
  const resource = parseSafeUrl(named, reach);
  if (resource && isWithin(resource, app)) return String(named);
  throw new OstrelError('forbidden', "The app's sign-in details belong to a different address.");
}
