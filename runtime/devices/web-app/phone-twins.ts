import { dropUndefined } from '../../../common/columns.ts';
import type { OlderPhone } from '../../../common/records/pairing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const recentMs = 5 * minuteMs;

/** Phones of that name that were not here for a while: the same phone may be pairing anew, with another key. */
export function phoneTwins({ pcs, clock }: Pick<Services, 'pcs' | 'clock'>, name: string): OlderPhone[] {
  const since = clock.now() - recentMs;
  return pcs.store
    .list({ kinds: ['phone'] })
    .filter((phone) => phone.name === name && phone.status !== 'revoked')
    .filter(({ lastSeenAt, pairedAt = 0 }) => (lastSeenAt ?? pairedAt) < since)
    .map(({ id, lastSeenAt }) => dropUndefined({ id, name, lastSeenAt, personId: pcs.store.personOf(id) }));
}
