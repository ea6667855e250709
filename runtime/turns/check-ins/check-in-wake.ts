import { origins } from '../../../common/origin.ts';
import type { Services } from '../../server/services.ts';
import type { Wake, WakeRequest } from '../../tasks/wakes/wake.ts';

const coalesceKey = 'check-in';

export function isCheckIn({ origin }: Pick<Wake, 'origin'>): boolean {
  return origin?.source === origins.checkIn.source;
}

export function nextCheckIn(s: Services, agentId: string): Wake | undefined {
  return s.wakes.list(agentId).find((wake) => isCheckIn(wake) && wake.claimedAt === undefined);
}

export function cancelCheckIn(s: Services, agentId: string): void {
  s.wakes.cancelKey(agentId, coalesceKey);
}

/** An agent has one check-in at most: this one takes the place of the last. */
export function armCheckIn(s: Services, wake: Omit<WakeRequest, 'reason' | 'origin' | 'coalesceKey'>): void {
  s.db.tx(() => {
    cancelCheckIn(s, wake.agentId);
    s.wakes.wake({ ...wake, reason: 'schedule', origin: origins.checkIn, coalesceKey });
  });
}
