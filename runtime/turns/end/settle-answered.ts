import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { claimWork } from '../dispatch/claim-work.ts';
import type { Turn } from '../run/turn.ts';
import { settleLines } from './settle-lines.ts';

/**
 * The model has given a whole answer, and goes on with lines that came in behind it. The answer is final: whatever becomes of
 * the turn from here on is about these lines alone, as though it had begun with them.
 */
export function settleAnswered(services: Services, turn: Turn): void {
  const settle = () => {
    if (!turn.draft.closeBeforeNewLines()) return;
    settleLines(services, turn, 'answered');
    const { work } = turn;
    work.isBehind = true;
    const { wakes } = claimWork(services, work);
    // Where none waits, those that are done still tell for whom the turn is.
    work.wakes = wakes.length > 0 ? wakes : work.wakes.map((wake) => ({ ...wake, note: undefined, attempts: 1 }));
  };
  guarded(services.log, 'answered lines not settled', () => services.db.tx(settle), { runId: turn.runId });
}
