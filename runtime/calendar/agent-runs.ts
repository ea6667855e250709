import type { AgentRunTime } from '../../common/records/calendar-list.ts';
import { fireTimes } from '../../common/schedules/next-fire.ts';
import { runsLeft } from '../../common/schedules/schedule-spec.ts';
import type { Services } from '../services.ts';
import { ScheduleStore } from '../tasks/schedules/schedule-store.ts';

const maxOfOneSchedule = 50;
const maxRuns = 200;

/** When schedules bring agents, or the one given, to work in the window. */
export function agentRunsIn({ db, agents }: Services, from: number, to: number, agentId?: string): AgentRunTime[] {
  const agentIds = new Set(agentId ? [agentId] : agents.list().map(({ id }) => id));
  return new ScheduleStore(db)
    .list({ active: true })
    .filter(({ ownerId }) => agentIds.has(ownerId))
    .flatMap(({ id, ownerId, title, spec, createdAt, runs }) => {
      const most = Math.min(maxOfOneSchedule, runsLeft(spec, runs));
      // No run lies before its schedule was made.
      const times = fireTimes(spec, Math.max(from, createdAt) - 1, to - 1, most);
      return times.map((at) => ({ scheduleId: id, agentId: ownerId, title, at }));
    })
    .sort((a, b) => a.at - b.at || (a.scheduleId < b.scheduleId ? -1 : 1))
    .slice(0, maxRuns);
}
