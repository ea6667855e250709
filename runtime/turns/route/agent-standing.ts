import type { NextChoice } from '../../models/next-model.ts';
import { modelStance } from '../../models/routing/model-stance.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import type { Services } from '../../services.ts';
import { sessionBoundary } from '../sessions/session-boundary.ts';

const runsLookedAt = 50;

interface About {
  thread: string;
  /** The model that the person picked for the coming turn. */
  picked?: string;
  choice?: NextChoice;
}

/** Where the agent stands when the router is asked for its next turn. */
export function agentStanding(
  services: Services,
  agentId: string,
  { thread, picked, choice }: About,
): Pick<RouteRequest, 'previous' | 'boundary'> {
  const { at, on } = sessionBoundary(services, agentId, thread);
  const runs = services.runs.listTopLevel(agentId, runsLookedAt);
  const last = runs.find(({ status, model }) => status !== 'running' && model);
  // From a model that was picked for some words, the agent goes back to its own as soon as they are answered.
  const isBack = !picked && last?.route?.bound === 'model' && last.model === on;
  return { previous: modelStance(runs, choice, { on: isBack ? undefined : on }), boundary: at || isBack };
}
