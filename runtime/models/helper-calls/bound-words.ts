// No call to a model is made without saying whose words it carries: where those have to stay, the call stays too.
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { Services } from '../../services.ts';
import { worksAtHome } from '../home/home-chats.ts';
import { helperAgent } from '../routing/helper/helper-agent.ts';
import { worksOnCompanysAccounts } from '../routing/pool/accounts-for.ts';
import type { RouteRequest } from '../routing/route-request.ts';

declare const judged: unique symbol;

/** Where the words of a call may go, and who pays. Only the functions of this file make one, from whose words they are. */
export type WordsBound = Pick<RouteRequest, 'picked' | 'nearby' | 'companys'> & { readonly [judged]: true };

/** Where the words of an agent's work may go. */
export function boundWords(services: Services, agentId: string): WordsBound {
  const companys = worksOnCompanysAccounts(services, agentId);
  return { ...placeOfWords(services, agentId), ...(companys && { companys }) } as WordsBound;
}

/** Words that no agent was told, such as a project's texts, go where the company's work goes. */
export function boundAsWork(services: Services): WordsBound {
  return nearbyWhere(!pinnedRouting(services.settings.get().routing, 'decision') && worksAtHome(services, helperAgent));
}

/** Words of several agents together: one that stays nearby keeps them all there. */
export function nearbyWhere(isNearby: boolean): WordsBound {
  return (isNearby ? { nearby: true } : {}) as WordsBound;
}

/** Only a route that is chosen for each call keeps to it: a plan that is asked directly is always further away. */
export function isBound(bound: WordsBound): boolean {
  return Object.keys(bound).length > 0;
}

/** A Decisions model that the person chose may be anywhere, unless they picked a model for these very words. */
function placeOfWords(services: Services, agentId: string): Pick<RouteRequest, 'picked' | 'nearby'> {
  const { turns, agents, settings } = services;
  const routes = turns.routesOf(agentId);
  const picked = routes.find(({ bound }) => bound === 'model')?.modelId;
  if (picked) return { picked };
  if (pinnedRouting(settings.get().routing, 'decision')) return {};
  const isNearby =
    routes.length === 0 ? worksAtHome(services, agents.get(agentId)) : routes.some(({ bound }) => bound === 'nearby');
  return isNearby ? { nearby: true } : {};
}
