import { nameKey } from '../../../../common/text/name-text.ts';
import { isOwnHost, registrableDomain, siteSources } from '../../../net/sites.ts';
import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';
import type { SecretRow } from './secret-store.ts';
import { textHint } from './secret-values.ts';

/** What is known of a value that is about to be stored. */
export interface NewValue {
  value: string;
  label: string;
  isPassword: boolean;
  source?: string;
  username?: string;
}

/**
 * The stored secrets that are this very one. Equal values don't make them one: people use a password in several places, and
 * each is changed by itself.
 */
export async function storedAs(vault: SecretVault, wanted: NewValue): Promise<SecretRow[]> {
  const rows = (await vault.holding(wanted.value)).flatMap((id) => vault.find(id)?.row ?? []);
  return rows.filter((row) => isSame(vault, row, wanted));
}

/** The secrets of a host that have the value of this one. User names are shown as they are, so none is taken for another. */
export async function alikeAt(vault: SecretVault, id: string, host: string): Promise<SecretRow[]> {
  const wanted = vault.store.secret(id);
  if (!wanted || wanted.kind === 'text') return [];
  const ofHost = vault.store
    .oldestFirst()
    .filter(({ source, groupId }) =>
      siteSources(source, vault.store.group(groupId)?.source).some((site) => isOwnHost(host, site)),
    );
  const value = ofHost.length > 0 ? await readStored(vault, wanted) : undefined;
  const values = value === undefined ? [] : await Promise.all(ofHost.map((row) => readStored(vault, row)));
  return ofHost.filter((_, at) => values[at] === value);
}

export function isSame(
  { store }: Pick<SecretVault, 'store'>,
  row: SecretRow,
  { label, source, username, isPassword }: Omit<NewValue, 'value'>,
): boolean {
  const group = store.group(row.groupId);
  const [site] = siteSources(source).map(registrableDomain);
  const sites = siteSources(row.source, group?.source).map(registrableDomain);
  if (site && sites.length > 0 && !sites.includes(site)) return false;
  const account = group && store.fieldsOf(group.id).find(({ kind }) => kind === 'text')?.hint;
  if (username !== undefined && nameKey(textHint(username) ?? '') !== nameKey(account ?? '')) return false;
  // Nobody makes up the same key twice.
  const isKnownPlace = site !== undefined && sites.length > 0;
  return isKnownPlace || !(isPassword || row.kind === 'password') || nameKey(label) === nameKey((group ?? row).label);
}
