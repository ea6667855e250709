import type { SideRequest } from '../../../common/browser/side-request.ts';
import type { AgentMemory } from '../agent-memory.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

export class ClosedSiteError extends SideError {
  constructor(readonly site: string) {
    super(`This tab shows ${site}, a site that is not open to me in Secure mode.`);
  }
}

/**
 * Fails where the agent may neither read nor act. The tab may have come there by ways that nothing holds back, such as its
 * history or the person's own hand, so it is asked at each step, and again before the agent reads what came of it.
 */
export async function checkPlace(tab: SideTab, request: SideRequest, memory: AgentMemory): Promise<void> {
  const site = await memory.closedSite(request, tab);
  if (site) throw new ClosedSiteError(site);
  await refuseOwnPage(tab);
}

const mark = `document.querySelector('meta[name="tamsel-hosted"]') !== null`;
const refused =
  'This tab shows Tamsel itself, where the person decides about my own steps. I neither read nor use it there; my tools do the same, and what only the person may do I ask them for.';

/** On Tamsel's own page, of whichever PC, an agent could answer in the person's place. */
async function refuseOwnPage(tab: SideTab): Promise<void> {
  // A page that asks something answers nothing else, and ours never does.
  if (!tab.dialog && (await tab.cdp.inWorld(mark))) throw new SideError(refused);
}
