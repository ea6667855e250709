import { asNumber, asText } from '../json.ts';
import type { SyncUnitWire } from '../records/sync-unit.ts';
import { closedStatuses } from '../tasks/task-state.ts';
import { dayMs } from '../time/durations.ts';

/** How far back a phone's copy of the company reaches. */
export const phoneWindowMs = 14 * dayMs;

/** Earlier versions also cancelled tasks. */
const finished: readonly string[] = [...closedStatuses, 'cancelled'];

/**
 * A phone has the lines and finished tasks of the last two weeks, and whatever is still open. Of a record that was removed it
 * remembers that. PC and phone both ask here: one sends what fits, the other lets go of what has aged.
 */
export function fitsOnPhone({ k, s }: Pick<SyncUnitWire, 'k' | 's'>, now: number): boolean {
  if (k === 'knowledge' || k === 'calendar_events') return false;
  if (!s) return true;
  const isRecent = (time: unknown) => (asNumber(time) ?? 0) >= now - phoneWindowMs;
  if (k === 'messages') return isRecent(s.created_at);
  return k !== 'tasks' || !finished.includes(asText(s.status)) || isRecent(s.updated_at);
}
