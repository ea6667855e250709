import { attempt } from '../../common/attempt.ts';
import type { Services } from '../services.ts';
import { colleaguesBehind } from '../visibility/colleague-turn.ts';
import type { SiteRules } from './sessions/site-guard.ts';

/** The security gate's say on the sites of agents' browsers. */
export function siteRulesOf(services: Pick<Services, 'security' | 'turns' | 'runs'>): SiteRules {
  const turnsOf = (agentId: string) => services.turns.activity().filter((turn) => turn.agentId === agentId);
  const isForColleagues = (agentId: string) =>
    turnsOf(agentId).some(({ runId }) => colleaguesBehind(services, runId).length > 0);
  return {
    publicOnly: isForColleagues,
    active: (agentId) => {
      const current = attempt(() => services.security.current());
      if (current?.mode === 'secure' && current.web !== 'yes') return true;
      return isForColleagues(agentId);
    },
    // The agent's turns share one browser, and a page may load for any of them.
    open: (agentId, site) => {
      const turns = turnsOf(agentId);
      const runs = turns.length > 0 ? turns.map(({ runId }) => runId) : [undefined];
      return runs.some((runId) => services.security.check({ agentId, runId, capability: 'web', site }) === 'open');
    },
  };
}
