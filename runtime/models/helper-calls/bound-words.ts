import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { Services } from '../../services.ts';
import { mayStandIn, ownBond } from '../routing/policy/bond.ts';
import type { RouteRequest } from '../routing/route-request.ts';

export type WordsBound = Pick<RouteRequest, 'picked' | 'nearby'>;

/**
 * Where the words of an agent's work may go. A helper call that reads them goes nowhere else, except to a Decisions model
 * that the person chose: that one may be anywhere, unless they picked a model for these very words.
 */
export function boundWords(services: Services, agentId: string): WordsBound {
  const { turns, org, kv, settings } = services;
  const routes = turns.routesOf(agentId);
  const picked = routes.find(({ bound }) => bound === 'model')?.modelId;
  if (picked) return { picked };
  if (pinnedRouting(settings.get().routing, 'decision')) return {};
  const agent = org.get(agentId);
  const bond = routes.length === 0 && agent ? ownBond(services, agent) : undefined;
  const isNearby = bond ? !mayStandIn(kv, agentId, bond) : routes.some(({ bound }) => bound === 'nearby');
  return isNearby ? { nearby: true } : {};
}
