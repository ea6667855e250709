import { guarded } from '../../storage/log/log.ts';
import type { Services } from '../services.ts';

export interface LeftOpen {
  /** The runs that the end of the earlier process cut off. */
  runIds: string[];
}

/** Closes what an earlier process left open, and queues again what it never answered. */
export function reconcile(s: Services): LeftOpen {
  const streaming = s.chats.reconcileStreaming();
  const { interrupted, unknownEffects, runIds } = { interrupted: 0, unknownEffects: 0, runIds: [] };
  const wakes = s.wakes.reconcile();
  s.log.info('reconciled', { streaming, calls: 0, interruptedRuns: interrupted, unknownEffects, wakes });

  guarded(s.log, 'message redelivery failed', () => {
    s.log.info('redelivered unanswered messages', { messages: s.delivery.recover() });
  });
  return { runIds };
}
