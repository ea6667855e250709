import { toldApart } from '../../../common/named.ts';
import type { SecretVault } from './secret-vault.ts';
import type { GroupRow, ListedSecret } from './vault/secret-store.ts';

type Entry = GroupRow | ListedSecret;

/** What people call these groups and lone secrets: of namesakes also the account, the site, or the day on which it was saved. */
export function entryNames({ store }: Pick<SecretVault, 'store'>, entries: readonly Entry[]): string[] {
  const accountOf = ({ id }: Entry) => store.fieldsOf(id).find(({ kind }) => kind === 'text')?.hint ?? undefined;
  const siteOf = ({ source }: Entry) => source ?? undefined;
  const savedOn = ({ createdAt }: Entry) => new Date(createdAt).toISOString().slice(0, 10);
  return toldApart(entries, ({ label }) => label, [accountOf, siteOf, savedOn]);
}

/** What the person calls a secret, a group or one field of it. */
export function entryName(vault: Pick<SecretVault, 'store'>, id: string): string | undefined {
  const { store } = vault;
  const secret = store.secret(id);
  const entry = store.group(secret?.groupId ?? id) ?? secret;
  if (!entry) return undefined;
  const entries = [...store.groups(), ...store.byLabel().filter(({ groupId }) => !groupId)];
  const name = entryNames(vault, entries)[entries.findIndex((one) => one.id === entry.id)];
  return secret?.groupId ? `${secret.field ?? 'field'} of ${name}` : name;
}
