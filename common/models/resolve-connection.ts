import { eachField } from '../columns.ts';
import type { NothingElse } from '../nothing-else.ts';
import { withoutEnd } from '../text/without-end.ts';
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
  // The catalog takes the models.
  const { name, protocol: ownProtocol, url, key, models: _, ...others } = entry;
  others satisfies NothingElse;
  const known = entryForConnectionId(id);
  const protocol = ownProtocol ?? protocolFor(known?.provider);
  const baseUrl = withoutEnd(url?.trim() ?? '', /\//) || known?.base;
  if (!baseUrl && (protocol === 'openai-chat' || protocol === 'decision')) return { problem: `${id} needs a url` };

  const localServer = localServerByUrl(baseUrl ?? '');
  const served = (providerByBaseUrl(baseUrl ?? '') ?? localServer ?? known)?.provider;
  const isServed = served && protocol === 'openai-chat' && protocolFor(served) === protocol;
  const secretId = key?.trim() || undefined;
  return eachField<Connection>({
    provider: isServed ? served : connectionProtocols[protocol].provider,
    label: typedLabel(name) || known?.name || id,
    auth: localServer || known?.kind === 'local' ? 'local' : secretId ? 'api_key' : 'none',
    baseUrl,
    secretId,
  });
}
