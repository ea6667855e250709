import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { HttpConnector } from '../../storage/connectors/connector.ts';
import type { McpHttpTarget } from '../mcp/http/http-transport.ts';
import { resolveHandles } from './resolve-handles.ts';
import type { TargetSources } from './target-sources.ts';

type Headers = Record<string, string>;

export function httpTarget(connector: HttpConnector, sources: TargetSources): McpHttpTarget {
  const { id, url } = connector;
  let own: Promise<Headers> | undefined;
  const headers = async () => {
    // Once for each connection; a failure is tried again with the next request.
    own ??= ownHeaders(connector, sources);
    const fixed = await own.catch((error) => {
      own = undefined;
      throw error;
    });
    return hasOwnAuthorization(connector) ? fixed : { ...fixed, ...(await sources.signIn.authHeaders(id, url)) };
  };
  return { url, home: sources.home(connector), headers };
}

/** Then the app's own sign-in is never used for it. */
export function hasOwnAuthorization({ headers = {} }: Pick<HttpConnector, 'headers'>): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === 'authorization');
}

async function ownHeaders({ url, headers = {} }: HttpConnector, { secrets }: TargetSources): Promise<Headers> {
  const host = tryParseUrl(url)?.hostname.replace(/^\[|\]$/g, '');
  const resolved = new Map<string, [name: string, value: string]>();
  for (const [name, text] of Object.entries(headers)) {
    const value = await resolveHandles(secrets, text, host);
    const key = name.toLowerCase();
    resolved.set(key, [name, key === 'authorization' ? withScheme(value) : value]);
  }
  return Object.fromEntries(resolved.values());
}

/** A bare token is a bearer token. */
function withScheme(value: string): string {
  return /^[A-Za-z]+ \S/.test(value) ? value : `Bearer ${value}`;
}
