import type { SideWait } from '../../../common/browser/side-request.ts';
import type { SideTab } from '../session/side-tab.ts';

export type WaitAnswer = { ok: true; note: string } | { ok: false; error: string };

export async function waitForPage(_tab: SideTab, _wait: SideWait, _agentId: string): Promise<WaitAnswer> {
  throw new Error('Waiting for a page is not built yet.');
}

/** Ends all waits of this agent on the tab. */
export function cancelWaits(_tab: SideTab, _agentId: string): void {
  throw new Error('Waiting for a page is not built yet.');
}
