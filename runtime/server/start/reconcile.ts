import { backoffTable } from '../../../common/backoff.ts';
import { guarded } from '../../storage/log/log.ts';
import { armOpenWorkCheckIn } from '../../turns/check-ins/arm-open-work-check-in.ts';
import type { Services } from '../services.ts';

export interface LeftOpen {
  /** The runs that the end of the earlier process cut off. */
  runIds: string[];
}

/** Closes what an earlier process left open, and queues again what it never answered. */
export function reconcile(s: Services): LeftOpen {
  const streaming = s.chats.reconcileStreaming();
  const { interrupted, unknownEffects, runIds } = s.runs.reconcile();
  const wakes = s.wakes.reconcile();
  s.log.info('reconciled', { streaming, calls: 0, interruptedRuns: interrupted, unknownEffects, wakes });

  guarded(s.log, 'message redelivery failed', () => {
    s.log.info('redelivered unanswered messages', { messages: s.delivery.recover() });
  });
  const checkInAt = s.clock.now() + backoffTable.quiet.first;
  for (const { id } of s.org.list()) armOpenWorkCheckIn(s, id, checkInAt);
  return { runIds };
}
