import { canCall, session } from '../../foundation/link/session.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { isHere } from '../websites/websites-here.ts';

/** Whether the tab is a browser that runs elsewhere and is shown here. Before the first answer nobody is turned away. */
export function showsLiveBrowser(tab: WorkspaceTab): boolean {
  const { kind } = tab;
  if ((kind !== 'agent' && kind !== 'remote') || isHere(tab)) return false;
  return session.value === null || canCall(kind === 'agent' ? 'browser.pull' : 'side.pull');
}
