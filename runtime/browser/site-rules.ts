import { attempt } from '../../common/attempt.ts';
import type { Services } from '../services.ts';
import type { SiteRules } from './sessions/site-guard.ts';

/** The security gate's say on the sites of agents' browsers. */
export function siteRulesOf(services: Pick<Services, 'security'>): SiteRules {
  return {
    active: () => {
      const current = attempt(() => services.security.current());
      return current?.mode === 'secure' && current.web !== 'yes';
    },
    open: (agentId, site) => services.security.check({ agentId, capability: 'web', site }) === 'open',
  };
}
