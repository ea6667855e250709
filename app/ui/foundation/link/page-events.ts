import type { RuntimeEvents } from '../../../../common/events.ts';
import type { LiveActivity, OpenWorkEntry } from '../../../../common/records/activity.ts';

/** The events as they reach a page: the hub adds to some of them. */
export interface PageEvents extends Omit<RuntimeEvents, 'agent.activity' | 'task.removed'> {
  'agent.activity': { active: LiveActivity[]; open?: OpenWorkEntry[] };
  'task.removed': { id: string };
}
