import type { Services } from '../services.ts';
import { colleagueSideTabs } from './colleague-side-tabs.ts';

/** Whether a colleague sees the agent's own browser: in their pane, in a chat of theirs, or since it is shared with them. */
export function seesAgentBrowser(
  { db, sideTabs, paneShares }: Pick<Services, 'db' | 'sideTabs' | 'paneShares'>,
  personId: string,
  agentId: string,
): boolean {
  if (paneShares.isSharedWith(`agent:${agentId}`, personId)) return true;
  const { spaces } = colleagueSideTabs(db, personId, sideTabs.sharedSideTabs());
  return Object.values(spaces).some(({ tabs }) => tabs.some((tab) => tab.panel === 'agent' && tab.agentId === agentId));
}
