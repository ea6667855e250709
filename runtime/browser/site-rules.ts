import { attempt } from '../../common/attempt.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { cameByMail, knowsMailedLinks } from '../security/gate/known-links.ts';
import type { Services } from '../services.ts';
import type { SiteRules } from './sessions/site-guard.ts';
import { agentOfBrowser, browserOfTurn, isApart } from './sessions/whose-browser.ts';

/** The security gate's say on the sites of agents' browsers. */
export function siteRulesOf(services: Pick<Services, 'security' | 'turns' | 'runs' | 'kv'>): SiteRules {
  const turnsOf = (browserId: string) =>
    services.turns
      .activity()
      .filter(({ agentId, runId }) => browserOfTurn(services, { agent: { id: agentId }, runId }) === browserId);
  return {
    publicOnly: isApart,
    knowsMailed: () => knowsMailedLinks(services),
    isMailed: (address) => {
      const url = tryParseUrl(address);
      return url !== undefined && cameByMail(services, url);
    },
    active: (browserId) => {
      const current = attempt(() => services.security.current());
      return isApart(browserId) || (current?.mode === 'secure' && current.web !== 'yes');
    },
    // The turns that share a browser: a page may load for any of them.
    open: (browserId, site) => {
      const agentId = agentOfBrowser(browserId);
      const turns = turnsOf(browserId);
      const runs = turns.length > 0 ? turns.map(({ runId }) => runId) : [undefined];
      const { security } = services;
      return runs.some(
        (runId) =>
          security.check({ agentId, runId, capability: 'web', site }) === 'open' ||
          security.sitesOfTurn(runId).includes(site),
      );
    },
  };
}
