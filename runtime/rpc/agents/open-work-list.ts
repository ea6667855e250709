import { dropUndefined } from '../../../common/columns.ts';
import type { OpenWorkEntry } from '../../../common/records/activity.ts';
import type { Services } from '../../server/services.ts';
import { activityWithChats } from '../../turns/agent-activity.ts';
import { agentWorkState } from '../../turns/check-ins/agent-work-state.ts';

/** The agents that have something to do and are not at it. It rides on every activity event, so it never fails. */
export function openWorkList(services: Services): OpenWorkEntry[] {
  const { org, bus, dispatcher } = services;
  try {
    const busy = new Set(activityWithChats(bus, dispatcher.activity()).map(({ agentId }) => agentId));
    return org.list().flatMap((agent) => {
      const { state, open, nextLookAt, stuck } = agentWorkState(services, agent, busy.has(agent.id));
      if (state === 'paused' || state === 'working') return [];
      const held = dispatcher.heldWork(agent.id);
      return state === 'idle' && !held ? [] : dropUndefined({ agentId: agent.id, open, nextLookAt, stuck, held });
    });
  } catch {
    return [];
  }
}
