import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { ClaimedWake } from '../../tasks/wakes/wake.ts';
import { claimLinesBehind, hasAny } from '../dispatch/claim-work.ts';
import type { Turn } from '../run/turn.ts';
import { settleLines } from './settle-lines.ts';

/**
 * The model has given a whole answer, and goes on with lines that came in behind it. The answer is final: whatever becomes of
 * the turn from here on is about these lines alone, as though it had begun with them.
 */
export function settleAnswered(services: Services, turn: Turn): void {
  const settle = () => {
    const { work } = turn;
    if (work.split || !turn.draft.closeBeforeNewLines()) return;
    settleLines(services, turn, 'answered');
    work.isBehind = true;
    const wakes = claimLinesBehind(services, work);
    // Where none waits, those that are done still tell for whom the turn is.
    const [first, ...others] = work.wakes;
    work.wakes = hasAny(wakes) ? wakes : [asDone(first), ...others.map(asDone)];
  };
  guarded(services.log, 'answered lines not settled', () => services.db.tx(settle), { runId: turn.runId });
}

function asDone(wake: ClaimedWake): ClaimedWake {
  return { ...wake, note: undefined, attempts: 1 };
}
