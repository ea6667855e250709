import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { Services } from '../../services.ts';
import { mayStandIn, ownBond } from '../routing/policy/bond.ts';
import { worksOnCompanysAccounts } from '../routing/pool/accounts-for.ts';
import type { RouteRequest } from '../routing/route-request.ts';

export type WordsBound = Pick<RouteRequest, 'picked' | 'nearby' | 'companys'>;

/** Where the words of an agent's work may go, and who pays. A helper call that reads them goes nowhere else. */
export function boundWords(services: Services, agentId: string): WordsBound {
  const companys = worksOnCompanysAccounts(services, agentId);
  return { ...placeOfWords(services, agentId), ...(companys && { companys }) };
}

/** A Decisions model that the person chose may be anywhere, unless they picked a model for these very words. */
function placeOfWords(services: Services, agentId: string): WordsBound {
  const { turns, agents, kv, settings } = services;
  const routes = turns.routesOf(agentId);
  const picked = routes.find(({ bound }) => bound === 'model')?.modelId;
  if (picked) return { picked };
  if (pinnedRouting(settings.get().routing, 'decision')) return {};
  const agent = agents.get(agentId);
  const bond = routes.length === 0 && agent ? ownBond(services, agent) : undefined;
  const isNearby = bond ? !mayStandIn(kv, agentId, bond) : routes.some(({ bound }) => bound === 'nearby');
  return isNearby ? { nearby: true } : {};
}
