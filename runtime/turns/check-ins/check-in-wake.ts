import { attempt } from '../../../common/attempt.ts';
import { origins } from '../../../common/origin.ts';
import type { Services } from '../../services.ts';
import type { Wake, WakeRequest } from '../../tasks/wakes/wake.ts';
import { besideTurn } from '../../visibility/turn-now.ts';

const coalesceKey = 'check-in';
const reason = 'schedule';

export function isCheckIn({ origin }: Pick<Wake, 'origin'>): boolean {
  return origin?.source === origins.checkIn.source;
}

export function nextCheckIn(services: Services, agentId: string): Wake | undefined {
  return attempt(() => services.wakes.list(agentId))?.find((wake) => isCheckIn(wake) && wake.claimedAt === undefined);
}

/** Not by its key: one that came from another PC has another. */
export function cancelCheckIn(services: Services, agentId: string): void {
  services.wakes.cancel(agentId, { reason, source: origins.checkIn.source });
}

/**
 * An agent has one check-in at most: this one takes the place of the last. It may name the owner's work as a turn for a
 * colleague ends.
 */
export function armCheckIn(services: Services, wake: Omit<WakeRequest, 'reason' | 'origin' | 'coalesceKey'>): void {
  services.db.tx(() => {
    cancelCheckIn(services, wake.agentId);
    besideTurn(() => services.wakes.wake({ ...wake, reason, origin: origins.checkIn, coalesceKey }));
  });
}
