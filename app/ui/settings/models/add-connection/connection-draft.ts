import { typedLabel } from '../../../../../common/models/accounts/account-labels.ts';
import { connectionProtocols, protocolFor, protocolIds } from '../../../../../common/models/connection-entry.ts';
import type { ProviderCatalogEntry } from '../../../../../common/models/known-providers.ts';
import { catalogueEntryOf, providerEntry, urlAuthority } from '../../../../../common/models/provider-catalog.ts';
import { endpointProviders, isLocalProvider } from '../../../../../common/models/providers.ts';
import { isNearbyUrl } from '../../../../../common/models/server-base-url.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';

// The rules of the form that adds a key or a server.

export const apiProtocolOptions = protocolIds.map((value) => ({ value, ...connectionProtocols[value] }));

type Protocol = (typeof apiProtocolOptions)[number];

export interface ConnectionDraft {
  service: ProviderCatalogEntry;
  url: string;
  key: string;
  /** Counts only for a service without an address of its own. */
  protocol: Protocol;
}

export function protocolOfProvider(provider: string): Protocol {
  const value = protocolFor(provider);
  return { value, ...connectionProtocols[value] };
}

export function newDraft(serviceId: string, url?: string, provider = 'compatible'): ConnectionDraft {
  const service = providerEntry(serviceId);
  if (!service) throw new Error(`Unknown service ${serviceId}.`);
  return { service, url: url ?? defaultUrlFor(service, ''), key: '', protocol: protocolOfProvider(provider) };
}

/** The form as it was when the account was entered, without the key. */
export function draftOfAccount(account: Account): ConnectionDraft | undefined {
  const { auth, provider, baseUrl } = account;
  if (auth === 'cli' || auth === 'env') return undefined;
  if (isLocalProvider(provider)) return newDraft(provider, baseUrl);
  const service = catalogueEntryOf(account);
  if (service && (!baseUrl || urlAuthority(baseUrl) === urlAuthority(service.base))) return newDraft(service.id);
  return newDraft('other', baseUrl, provider);
}

/** A key that was pasted for one host never goes along to another. */
export function withService(draft: ConnectionDraft, service: ProviderCatalogEntry): ConnectionDraft {
  const keepsKey = urlAuthority(draft.service.base) === urlAuthority(service.base);
  return { ...draft, service, url: defaultUrlFor(service, draft.url), key: keepsKey ? draft.key : '' };
}

export function checkDraft({ service, url, key, protocol: chosen }: ConnectionDraft) {
  const local = service.kind === 'local';
  const open = !service.base;
  const urlEditable = open || local;
  const address = urlEditable ? withScheme(url.trim().replace(/\/+$/, '')) : service.base;
  const protocol = open ? chosen : protocolOfProvider(service.provider);
  const provider = open ? chosen.provider : service.provider;
  const keyNeeded = open ? provider === 'anthropic' || provider === 'openai' : !local;
  const host = urlAuthority(address);
  const valid = host !== undefined && (!keyNeeded || key.trim() !== '');
  const endpoint = {
    baseUrl: urlEditable || provider === 'compatible' ? address : undefined,
    apiKey: key.trim() || undefined,
  };
  const testedAs = endpointProviders.find((id) => id === provider);
  return {
    open,
    urlEditable,
    protocol,
    keyNeeded,
    toAdd: valid ? { ...endpoint, provider, label: typedLabel(open ? host : service.name) } : undefined,
    toTest: valid && testedAs ? { ...endpoint, provider: testedAs } : undefined,
  };
}

/** An address typed without "https://", as a person says it. Only this PC and its own network are reached without encryption. */
function withScheme(address: string): string {
  if (!/^(localhost|[\w-]+(\.[\w-]+)+|\[[\da-f:]+\])(:\d+)?(\/|$)/i.test(address)) return address;
  return `${isNearbyUrl(`http://${address}`) ? 'http' : 'https'}://${address}`;
}

export function modelsText(models: readonly string[], shown = 3): string {
  if (models.length === 0) return 'The server is reachable, but lists no models.';
  return `${countOf(models.length, 'model')}: ${models.slice(0, shown).join(', ')}${models.length > shown ? ', …' : ''}`;
}

function defaultUrlFor({ kind, base }: ProviderCatalogEntry, typed: string): string {
  if (kind === 'local') return base;
  return base ? '' : typed;
}
