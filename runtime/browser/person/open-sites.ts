import { allowedWebDomains } from '../../../common/security/effective-security.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

/** The sites of the person's tabs that the agent may know of; nothing where that is all of them. */
export function openSites({ services, runId }: ToolContext): string[] | undefined {
  const security = services.security.current();
  if (security.mode !== 'secure' || security.web === 'yes') return undefined;
  const chosen = security.web === 'chosen' ? allowedWebDomains(security) : [];
  return [...chosen, ...services.security.sitesOfTurn(runId)];
}
