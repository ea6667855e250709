import { systemId } from '../../../../common/ids.ts';
import type { SecretFacts } from '../../../../common/records/secret.ts';
import type { Services } from '../../../services.ts';
import { appCredentialIds } from '../app-credential-ids.ts';

interface OwnedEntry {
  id: string;
  name: string;
  route: string;
  group: boolean;
}

/** What "all" means to an export or a deletion: not the app's working credentials, nor what the system made. */
export function ownedSecretEntries(
  services: Pick<Services, 'kv' | 'settings' | 'secrets'>,
  route?: string,
): OwnedEntry[] {
  const wanted = route?.trim().toLowerCase();
  const secrets = services.secrets.list();
  const used = appCredentialIds(services);
  for (const { id, group } of secrets) if (group && used.has(id)) used.add(group.id);
  const owned = (entries: SecretFacts[], group: boolean) =>
    entries
      .filter((entry) => !used.has(entry.id) && entry.createdBy !== systemId && (!wanted || entry.route === wanted))
      .map(({ id, label, route }) => ({ id, name: label, route, group }));
  const alone = secrets.filter(({ group }) => !group);
  return [...owned(alone, false), ...owned(services.secrets.groups(), true)].sort((a, b) =>
    a.name.localeCompare(b.name),
  );
}
