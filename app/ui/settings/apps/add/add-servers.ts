import type { JsonObject } from '../../../../../common/json.ts';
import type { NewConnector } from '../../../../../common/records/connected-app.ts';
import type { SecretKind } from '../../../../../common/records/secret.ts';
import { guessSecretKind } from '../../../../../common/secrets/guess-secret-kind.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { withHandles } from './server-secrets.ts';

export interface NewServer {
  name: string;
  entry: JsonObject;
}

/** The runtime checks all of them before a secret is stored. The file then holds only handles. */
export async function addServers(servers: readonly NewServer[]): Promise<void> {
  await rpc.call('apps.validateAdd', { entries: await eachWith(servers, () => () => 'preflight') });
  await rpc.call('apps.add', {
    entries: await eachWith(servers, (name) => ({ key, value }) => {
      const isToken = key.trim().toLowerCase() === 'authorization';
      return saveAppSecret(name, isToken ? 'token' : key, value, isToken ? 'token' : guessSecretKind(key));
    }),
  });
  showConnected();
}

type IdFor = Parameters<typeof withHandles>[1];

async function eachWith(servers: readonly NewServer[], idFor: (name: string) => IdFor): Promise<NewConnector[]> {
  const entries: NewConnector[] = [];
  for (const { name, entry } of servers) entries.push({ name, entry: await withHandles(entry, idFor(name)) });
  return entries;
}

/** Gives the new secret's id. */
export async function saveAppSecret(app: string, what: string, value: string, kind: SecretKind): Promise<string> {
  const description = `Connects the app ${app} (Settings › Apps).`;
  return (await rpc.call('secrets.save', { label: cutText(`${app} ${what}`, 120), kind, value, description })).id;
}

/** Leads from the forms at the page's end to its start, where the new row says whether it works. */
export function showConnected(): void {
  document.getElementById('settings-apps')?.scrollIntoView({ block: 'center' });
}
