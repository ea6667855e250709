import { systemId } from '../../../../common/ids.ts';
import type { SecretFacts } from '../../../../common/records/secret.ts';
import { isTamselsOwn } from '../../../../common/secrets/secret-uses.ts';
import { type KnowsUses, usesOfSecrets } from '../uses-of-secrets.ts';

interface OwnedEntry {
  id: string;
  name: string;
  route: string;
  group: boolean;
}

/**
 * What "all" means: nothing that the system made. A deletion spares whatever is in use, an export leaves out only Tamsel's own
 * credentials.
 */
export function ownedSecretEntries(services: KnowsUses, to: 'delete' | 'export', route?: string): OwnedEntry[] {
  const wanted = route?.trim().toLowerCase();
  const secrets = services.secrets.list();
  const uses = usesOfSecrets(services);
  const isSpared = (id: string) => (to === 'delete' ? uses.has(id) : isTamselsOwn(uses.get(id)));
  const owned = (entries: SecretFacts[], group: boolean) =>
    entries
      .filter((entry) => !isSpared(entry.id) && entry.createdBy !== systemId && (!wanted || entry.route === wanted))
      .map(({ id, label, route }) => ({ id, name: label, route, group }));
  const alone = secrets.filter(({ group }) => !group);
  return [...owned(alone, false), ...owned(services.secrets.groups(), true)].sort((a, b) =>
    a.name.localeCompare(b.name),
  );
}
