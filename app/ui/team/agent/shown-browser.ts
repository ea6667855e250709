import { signal } from '@preact/signals';
import { goTo } from '../../foundation/routes/router.ts';

/** The agent whose page shows its browser in place of its profile. */
export const agentBrowserShown = signal<string | null>(null);

export function showAgentBrowser(agentId: string): void {
  agentBrowserShown.value = agentId;
  goTo.agent(agentId);
}

export function hideAgentBrowser(agentId: string): void {
  if (agentBrowserShown.peek() === agentId) agentBrowserShown.value = null;
}
