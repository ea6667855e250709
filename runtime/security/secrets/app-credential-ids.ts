import { isPlainObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';

const feedbackIds = ['feedback-receiver-key', 'feedback-service-account'];

/** The secrets that the app itself works with: those of model accounts, bridges, calendars, app sign-ins and feedback. */
export function appCredentialIds({ secrets, kv, settings }: Services): Set<string> {
  const signIns = kv
    .list('apps', 'oauth:')
    .flatMap(({ value }) => (isPlainObject(value) ? [value.secretId, value.clientSecretId] : []));
  const ids = [...feedbackIds, ...secrets.store.idsInUse(), ...signIns, settings.get().calendar?.googleSecretId];
  return new Set(ids.filter((id) => typeof id === 'string'));
}
