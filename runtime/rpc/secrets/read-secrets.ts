import { dropUndefined } from '../../../common/columns.ts';
import type { Listed, SecretFacts } from '../../../common/records/secret.ts';
import { appCredentialIds } from '../../security/secrets/app-credential-ids.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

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

/** The count of uses only orders the agents' catalog; no page shows it. */
export function secretView<Entry extends SecretFacts>(entry: Entry, usedByApp = false): Listed<Entry> {
  return dropUndefined({ ...entry, uses: undefined, usedByApp: usedByApp || undefined });
}

export const getInputLog: Handler<'secrets.inputLog'> = ({ id }, { services }) => services.secrets.inputLog(id);

export const approveInput: Handler<'secrets.inputApprove'> = ({ id }, { services }) =>
  services.secrets.inputLog(id, true);
