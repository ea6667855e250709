import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isSwitchedOn } from '../dispatch/is-switched-on.ts';
import { checkInNote } from './check-in-note.ts';
import { checkInRound } from './check-in-round.ts';
import { armCheckIn, isCheckIn } from './check-in-wake.ts';
import { idleRecord } from './idle-record.ts';
import { openLoops } from './open-loops.ts';

/** Wakes an idle agent at that time if it owns open work, and says whether it will. */
export function armOpenWorkCheckIn(services: Services, agentId: string, at: number): boolean {
  const arm = () => {
    const { asks, stuckAt } = idleRecord(services, agentId);
    if (!isSwitchedOn(services, services.agents.get(agentId)) || stuckAt) return false;
    const wakes = services.wakes.list(agentId);
    if (wakes.some((wake) => wake.claimedAt !== undefined || !isCheckIn(wake) || wake.dueAt <= at)) return false;
    const { loops, wokenBy } = checkInRound(services, openLoops(services, agentId));
    const taskId = loops.find((loop) => loop.kind === 'task')?.id;
    if (taskId) armCheckIn(services, { agentId, taskId, dueAt: at, note: checkInNote(loops, asks), wokenBy });
    return taskId !== undefined;
  };
  return guarded(services.log, 'check-in for open work not armed', arm, { agentId }) ?? false;
}
