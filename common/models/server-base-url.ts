import { withoutEnd } from '../text/without-end.ts';
import { isNearbyHost, tryParseUrl } from '../web-hosts.ts';
import { providerEntry } from './provider-catalog.ts';
import { loopbackHosts } from './providers.ts';

/** The address that requests with the account's key go to. Throws, in words for the person, when it is not safe. */
export function serverBaseUrl(account: { provider: string; baseUrl?: string }): string {
  const known = providerEntry(account.provider);
  const address = account.baseUrl || known?.base;
  if (!address) throw new Error('This connection has no server URL.');
  const url = tryParseUrl(address);
  if (!url) throw new Error('Enter a valid server URL.');

  const isLocal = known?.kind === 'local';
  const isNearby = isNearbyHost(url.hostname);
  const safeScheme = url.protocol === 'https:' || (url.protocol === 'http:' && isNearby);
  if (!safeScheme || (isLocal && !isNearby) || url.username || url.password || /[?#]/.test(url.href)) {
    throw new Error(
      isLocal
        ? 'Local connections must use an address of this PC or its own network, without credentials in the URL.'
        : 'Use an HTTPS server URL without credentials, query parameters or fragments.',
    );
  }
  return withoutEnd(url.href, /\//);
}

/** On this PC or in its own network, where plain http will do. */
export function isNearbyUrl(address: string): boolean {
  return isNearbyHost(tryParseUrl(address)?.hostname ?? '');
}

export function isLoopbackUrl(address: string): boolean {
  return loopbackHosts.includes(tryParseUrl(address)?.hostname ?? '');
}

/** The computer on which a server in this network runs, unless it is this PC. */
export function serverElsewhere({ baseUrl = '' }: { baseUrl?: string }): string | undefined {
  return isLoopbackUrl(baseUrl) ? undefined : tryParseUrl(baseUrl)?.hostname;
}
