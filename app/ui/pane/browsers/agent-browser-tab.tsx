import { PaneNote } from '../contents/pane-content.tsx';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { BrowserMenu } from '../toolbar/browser-menu.tsx';
import { AgentBrowserView } from './agent-browser-view.tsx';
import { mayWatchBrowsers } from './may-watch.ts';

export function AgentBrowserTab({ tab: { agentId } }: { tab: PanelTab<'agent'> }) {
  if (!mayWatchBrowsers()) return <PaneNote icon="browsers" text="This tab cannot be shown here." />;
  return <AgentBrowserView key={agentId} agentId={agentId} trail={<BrowserMenu />} />;
}
