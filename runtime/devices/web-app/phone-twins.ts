import { dropUndefined } from '../../../common/columns.ts';
import type { OlderPhone } from '../../../common/records/pairing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

/** A browser asks anew once its address leads nowhere, which its page says after a minute. */
const recentMs = { phone: 5 * minuteMs, browser: minuteMs };

/** Phones or browsers of that name that were not here for a while: the same one may be pairing anew, with another key. */
export function phoneTwins(
  { pcs, clock, devices: mesh }: Pick<Services, 'pcs' | 'clock' | 'devices'>,
  name: string,
  kind: 'phone' | 'browser',
): OlderPhone[] {
  const since = clock.now() - recentMs[kind];
  return (
    pcs.store
      .list({ kinds: [kind] })
      // A browser without a key signed in on a PC itself.
      .filter(({ publicKey }) => kind === 'phone' || publicKey)
      // A link that stays up does not count as being seen again.
      .filter((phone) => phone.name === name && phone.status !== 'revoked' && !mesh.isOnline(phone.id))
      .filter(({ lastSeenAt, pairedAt = 0 }) => (lastSeenAt ?? pairedAt) < since)
      .map(({ id, lastSeenAt }) => dropUndefined({ id, name, lastSeenAt, personId: pcs.store.personOf(id) }))
  );
}
