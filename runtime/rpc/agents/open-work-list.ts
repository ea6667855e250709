import { dropUndefined } from '../../../common/columns.ts';
import type { OpenWorkEntry } from '../../../common/records/activity.ts';
import type { Services } from '../../services.ts';
import { workStatesOf } from '../../turns/check-ins/agent-work-state.ts';

/** The agents that have something to do and are not at it. It rides on every activity event, so it never fails. */
export function openWorkList(services: Services): OpenWorkEntry[] {
  const { agents, dispatcher, splits } = services;
  try {
    return workStatesOf(services, agents.list()).flatMap(({ id: agentId, state, open, left, nextLookAt, stuck }) => {
      if (state === 'paused' || state === 'working') return [];
      const held = dispatcher.heldWork(agentId) ?? splits.heldWork(agentId);
      return state === 'idle' && !held ? [] : dropUndefined({ agentId, open, left, nextLookAt, stuck, held });
    });
  } catch {
    return [];
  }
}
