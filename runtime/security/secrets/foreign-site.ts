import { firstChars } from '../../../common/text/cut-text.ts';
import type { LoginPass } from '../gate/gate-request.ts';
import { isOwnSite, registrableDomain, siteSources } from './sites.ts';
import type { GroupRow, SecretRow } from './vault/secret-store.ts';

interface ForeignLogin {
  login: LoginPass;
  /** Where it belongs. */
  source: string;
}

/** The secret's way to this host, unless that is a site of its own, or it belongs to none. */
export function foreignLogin(
  { row, group }: { row: SecretRow; group?: GroupRow },
  host: string,
): ForeignLogin | undefined {
  const sources = siteSources(row.source, group?.source);
  const [source] = sources;
  const owned = registrableDomain(host);
  // The page that gives out a key and the address that takes it are often neighbours.
  const isKey = row.kind === 'api_key' || row.kind === 'token';
  const isOwn = (one: string) =>
    isOwnSite(host, one) || (isKey && owned !== undefined && owned === registrableDomain(one));
  if (!source || sources.some(isOwn)) return undefined;
  const { id, label } = group ?? row;
  // Of a long name, only the end says whose it is.
  const site = owned && owned !== registrableDomain(source) ? owned : host;
  return { login: { id, label: firstChars(label, 60), site }, source };
}
