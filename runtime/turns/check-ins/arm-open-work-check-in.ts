import type { Services } from '../../server/services.ts';
import { guarded } from '../../storage/log/log.ts';
import { isSwitchedOn } from '../dispatch/is-switched-on.ts';
import { checkInNote } from './check-in-note.ts';
import { armCheckIn, isCheckIn } from './check-in-wake.ts';
import { idleRecord } from './idle-record.ts';
import { openLoops } from './open-loops.ts';

/** Wakes an idle agent at that time if it owns open work, and says whether it will. */
export function armOpenWorkCheckIn(s: Services, agentId: string, at: number): boolean {
  const arm = () => {
    const { asks, stuckAt } = idleRecord(s, agentId);
    if (!isSwitchedOn(s, s.org.get(agentId)) || stuckAt) return false;
    const wakes = s.wakes.list(agentId);
    if (wakes.some((wake) => wake.claimedAt !== undefined || !isCheckIn(wake) || wake.dueAt <= at)) return false;
    const loops = openLoops(s, agentId);
    const taskId = loops.find((loop) => loop.kind === 'task')?.id;
    if (taskId) armCheckIn(s, { agentId, taskId, dueAt: at, note: checkInNote(loops, asks) });
    return taskId !== undefined;
  };
  return guarded(s.log, 'check-in for open work not armed', arm, { agentId }) ?? false;
}
