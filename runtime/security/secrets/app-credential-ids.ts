import { isPlainObject } from '../../../common/json.ts';
import { serviceAccountId, teamKeyId } from '../../feedback/inbox/team-secrets.ts';
import type { Services } from '../../services.ts';

/** The secrets that the app itself works with: those of model accounts, bridges, calendars, app sign-ins and feedback. */
export function appCredentialIds({ secrets, kv, settings }: Services): Set<string> {
  const signIns = kv
    .list('apps', 'oauth:')
    .flatMap(({ value }) => (isPlainObject(value) ? [value.secretId, value.clientSecretId] : []));
  const ids = [
    teamKeyId,
    serviceAccountId,
    ...secrets.store.idsInUse(),
    ...signIns,
    settings.get().calendar?.googleSecretId,
  ];
  return new Set(ids.filter((id) => typeof id === 'string'));
}
