import { timeOrDayTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { type AgentWorkState, workStatesOf } from './agent-work-state.ts';

/** What a manager is told about its reports; empty when it has none. */
export function teamNowSection(services: Services, managerId: string): string {
  const reports = services.agents.list().filter((agent) => agent.managerId === managerId && agent.id !== managerId);
  if (reports.length === 0) return '';
  const states = workStatesOf(services, reports);
  const group = (label: string, wanted: AgentWorkState['state']) => {
    const names = states
      .filter(({ state }) => state === wanted)
      .map((report) => report.name + openDetails(services, report));
    return names.length > 0 ? `${label}: ${names.join(', ')}.` : '';
  };
  const resting = `${group('Idle', 'idle')} ${group('Paused', 'paused')}`.trim();
  return ['## My team now', group('Working', 'working'), group('Open, not running', 'open'), resting]
    .filter(Boolean)
    .join('\n');
}

function openDetails(services: Services, { state, open, nextLookAt, stuck }: AgentWorkState): string {
  if (state !== 'open') return '';
  const time = (at: number) => timeOrDayTime(at, personZone(services), services.clock.now());
  if (stuck) return ` (stuck since ${time(stuck)})`;
  const details = [open > 0 && `${open} tasks`, nextLookAt && `next look ${time(nextLookAt)}`]
    .filter(Boolean)
    .join(', ');
  return details && ` (${details})`;
}
