import type { Listed, SecretFacts } from '../../../common/records/secret.ts';
import { appCredentialIds } from '../../security/secrets/app-credential-ids.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';
import { secretView } from './secret-view.ts';

export const listSecrets: Handler<'secrets.list'> = (_, { services }) =>
  markUsedByApp(services, services.secrets.list());

export const listSecretGroups: Handler<'secrets.groups'> = (_, { services }) =>
  markUsedByApp(services, services.secrets.groups());

export const getSecretFolder: Handler<'secrets.folder'> = (_, { services: { secretFiles } }) => ({
  missing: secretFiles.missing(),
  notices: secretFiles.notices(),
});

function markUsedByApp<Entry extends SecretFacts>(services: Services, entries: Entry[]): Listed<Entry>[] {
  const used = appCredentialIds(services);
  return entries.map((entry) => secretView(entry, used.has(entry.id)));
}
