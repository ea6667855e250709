import { dropUndefined } from '../../../common/columns.ts';
import type { OlderPhone } from '../../../common/records/pairing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const recentMs = 5 * minuteMs;

/** Phones of that name that were not here for a while: the same phone may be pairing anew, with another key. */
export function phoneTwins(
  { pcs, clock, devices: mesh }: Pick<Services, 'pcs' | 'clock' | 'devices'>,
  name: string,
): OlderPhone[] {
  const since = clock.now() - recentMs;
  return (
    pcs.store
      .list({ kinds: ['phone'] })
      // A link that stays up does not count as being seen again.
      .filter((phone) => phone.name === name && phone.status !== 'revoked' && !mesh.isOnline(phone.id))
      .filter(({ lastSeenAt, pairedAt = 0 }) => (lastSeenAt ?? pairedAt) < since)
      .map(({ id, lastSeenAt }) => dropUndefined({ id, name, lastSeenAt, personId: pcs.store.personOf(id) }))
  );
}
