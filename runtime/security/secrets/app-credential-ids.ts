import { isPlainObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { audioPortSecretId } from './secret-refusal.ts';
import { serviceAccountId, teamKeyId } from './team-secrets.ts';

/**
 * The secrets that the app itself works with: those of model accounts, bridges, calendars, app sign-ins and feedback. The keys and
 * passwords in the entries of connected apps and mailboxes are not among them.
 */
export function appCredentialIds({
  secrets,
  kv,
  settings,
}: Pick<Services, 'kv' | 'settings' | 'secrets'>): Set<string> {
  const ids = [
    teamKeyId,
    serviceAccountId,
    ...secrets.store.idsInUse(),
    ...appSignInIds(kv),
    settings.get().calendar?.googleSecretId,
  ];
  return new Set(ids.filter((id) => typeof id === 'string'));
}

/**
 * Of these, what is no other PC's: there nobody would renew it, and nothing would keep agents from it. A token that two
 * PCs renew is lost to both.
 */
export function ownCredentialIds({ secrets, kv }: Pick<Services, 'secrets' | 'kv'>): Set<unknown> {
  return new Set([audioPortSecretId, ...secrets.store.idsOfThisPc(), ...appSignInIds(kv)]);
}

function appSignInIds(kv: Services['kv']): unknown[] {
  return kv
    .list('apps', 'oauth:')
    .flatMap(({ value }) => (isPlainObject(value) ? [value.secretId, value.clientSecretId] : []));
}
