import { isNearbyHost, tryParseUrl } from '../web-hosts.ts';
import { hostedProviders, localServers, type ProviderCatalogEntry } from './known-providers.ts';
import { isLocalProvider, type ServerPlace } from './providers.ts';

const providerCatalog: readonly ProviderCatalogEntry[] = [...hostedProviders, ...localServers];

export function providerEntry(id: string): ProviderCatalogEntry | undefined {
  return providerCatalog.find((entry) => entry.id === id);
}

/** "openai-2" is a second connection to "openai". */
export function entryForConnectionId(id: string): ProviderCatalogEntry | undefined {
  const entry = providerEntry(id) ?? providerEntry(id.replace(/-\d+$/, ''));
  return entry?.base ? entry : undefined;
}

export function providerByBaseUrl(url: string): ProviderCatalogEntry | undefined {
  const entry = entryAt(url);
  return entry?.kind === 'local' ? undefined : entry;
}

export function localServerByUrl(url: string): ProviderCatalogEntry | undefined {
  const entry = entryAt(url);
  return entry?.kind === 'local' ? entry : undefined;
}

/** Where an account without a server of its own goes. A custom server and the decision API have none. */
export function defaultBaseUrl(provider: string): string | undefined {
  return providerEntry(provider)?.base || undefined;
}

/** The known service behind an account: by its address, else by its provider. */
export function catalogueEntryOf(account: { provider: string; baseUrl?: string }): ProviderCatalogEntry | undefined {
  const atUrl = providerByBaseUrl(account.baseUrl ?? '');
  if (account.provider === 'compatible' || atUrl?.provider === account.provider) return atUrl;
  return providerCatalog.find(({ provider, base }) => provider === account.provider && base);
}

/** The name of a server on the web doesn't say whose it is: only the person knows, unless a known service answers there. */
export function mayBeOwnServer(account: ServerPlace): boolean {
  const { provider, baseUrl = '' } = account;
  const host = tryParseUrl(baseUrl)?.hostname ?? '';
  const mayBeAnywhere = isLocalProvider(provider) || provider === 'compatible';
  return mayBeAnywhere && host !== '' && !isNearbyHost(host) && !providerByBaseUrl(baseUrl);
}

/** Stops at an "@", so an address with credentials never passes for a known host. */
export function urlAuthority(url: string): string | undefined {
  return /^https?:\/\/([^/?#@\s]+)/i.exec(url.trim())?.[1]?.toLowerCase();
}

function entryAt(url: string): ProviderCatalogEntry | undefined {
  const authority = urlAuthority(url);
  return authority ? providerCatalog.find(({ base }) => urlAuthority(base) === authority) : undefined;
}
