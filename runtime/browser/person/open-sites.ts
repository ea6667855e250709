import type { OpenWeb } from '../../../common/browser/open-web.ts';
import { allowedWebDomains } from '../../../common/security/effective-security.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

/** The sites of the person's tabs that the agent may know of; nothing where that is all of them. */
export function openSites({ services, runId }: ToolContext): Required<OpenWeb> | undefined {
  const security = services.security.current();
  if (security.mode !== 'secure' || security.web === 'yes') return undefined;
  const sites = security.web === 'chosen' ? allowedWebDomains(security) : [];
  return { sites, hosts: services.security.sitesOfTurn(runId) };
}
