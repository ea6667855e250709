import { isOwnHost, registrableDomain, siteHost, siteOf, siteSources } from '../../net/sites.ts';
import type { LoginPass } from '../gate/gate-request.ts';
import type { Yes } from '../gate/yes.ts';
import type { GrantServices } from '../lasting-grants/grant-kinds.ts';
import { isLoginAllowedToSome } from '../lasting-grants/lasting-grants.ts';
import { rulesOfKind } from './kind-rules.ts';
import { loginPass } from './login-pass.ts';
import type { GroupRow, SecretRow } from './vault/secret-store.ts';

interface StoredSecret {
  row: SecretRow;
  group?: GroupRow;
}

interface ForeignLogin {
  login: LoginPass;
  /** Where it belongs; nothing for one without an address, which a question allowed for another site. */
  source?: string;
}

/** Why the host may not get the secret; nothing when it may, or when the place is no site. */
export function siteRefusal(
  services: GrantServices,
  found: StoredSecret | undefined,
  host = '',
  yes?: Yes,
): string | undefined {
  const foreign = found && siteHost(host) ? foreignLogin(found, host, yes) : undefined;
  if (!foreign || isLoginAllowedToSome(services, foreign.login)) return undefined;
  const { label, site } = foreign.login;
  return `"${label}" is not for ${site}, and nobody allowed it there.`;
}

/**
 * The secret's way to this host, unless that is its own host. One without an address may go to any, but a yes that
 * named a site is for that one.
 */
export function foreignLogin({ row, group }: StoredSecret, host: string, yes?: Yes): ForeignLogin | undefined {
  const sources = siteSources(row.source, group?.source);
  const [source] = sources;
  const owned = registrableDomain(host);
  const isOwn = (one: string) =>
    isOwnHost(host, one) || (rulesOfKind(row.kind).isKey && owned !== undefined && owned === registrableDomain(one));
  if (source ? sources.some(isOwn) : (yes?.holdsFor({ site: siteOf(host) }) ?? true)) return undefined;
  const entry = group ?? row;
  // Of a long name, only the end says whose it is.
  const site = owned && owned !== registrableDomain(source ?? '') ? owned : host;
  return { login: { ...loginPass(entry, site), ...(site !== host && { host }) }, source };
}
