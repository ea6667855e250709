import { eachField } from '../columns.ts';
import { typedLabel } from './accounts/account-labels.ts';
import { type ConnectionEntry, connectionProtocols, protocolFor } from './connection-entry.ts';
import { entryForConnectionId, localServerByUrl, providerByBaseUrl } from './provider-catalog.ts';
import type { AccountProvider } from './providers.ts';

/** The model account that an entry of `providers` describes. */
export interface Connection {
  provider: AccountProvider;
  label: string;
  auth: 'local' | 'api_key' | 'none';
  baseUrl?: string;
  secretId?: string;
}

/** What the entry leaves out comes from the known provider of its id. */
export function resolveConnection(id: string, entry: ConnectionEntry): Connection | { problem: string } {
  const known = entryForConnectionId(id);
  const protocol = entry.protocol ?? protocolFor(known?.provider);
  const baseUrl = entry.url?.trim().replace(/\/+$/, '') || known?.base;
  if (!baseUrl && (protocol === 'openai-chat' || protocol === 'decision')) return { problem: `${id} needs a url` };

  const localServer = localServerByUrl(baseUrl ?? '');
  const served = (providerByBaseUrl(baseUrl ?? '') ?? localServer ?? known)?.provider;
  const isServed = served && protocol === 'openai-chat' && protocolFor(served) === protocol;
  const secretId = entry.key?.trim() || undefined;
  return eachField<Connection>({
    provider: isServed ? served : connectionProtocols[protocol].provider,
    label: typedLabel(entry.name) || known?.name || id,
    auth: localServer || known?.kind === 'local' ? 'local' : secretId ? 'api_key' : 'none',
    baseUrl,
    secretId,
  });
}
