import { PaneNote } from '../contents/pane-content.tsx';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { BrowserMenu } from '../toolbar/browser-menu.tsx';
import { AgentBrowserView } from './agent-browser-view.tsx';
import { showsLiveBrowser } from './may-watch.ts';

export function AgentBrowserTab({ tab }: { tab: PanelTab<'agent'> }) {
  if (!showsLiveBrowser(tab)) return <PaneNote icon="browsers" text="This tab cannot be shown here." />;
  return <AgentBrowserView key={tab.agentId} agentId={tab.agentId} trail={<BrowserMenu />} />;
}
