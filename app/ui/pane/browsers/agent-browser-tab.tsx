import { agentRecords } from '../../data/organisation.ts';
import { runsElsewhere } from '../../live/feed/runs-elsewhere.ts';
import { PaneNote } from '../contents/pane-content.tsx';
import { agentNameOf } from '../tabs/tab-titles.ts';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { BrowserMenu } from '../toolbar/browser-menu.tsx';
import { AgentBrowserView } from './agent-browser-view.tsx';
import { showsLiveBrowser } from './may-watch.ts';

export function AgentBrowserTab({ tab }: { tab: PanelTab<'agent'> }) {
  if (!showsLiveBrowser(tab)) return <PaneNote icon="browsers" text="This tab cannot be shown here." />;
  const { agentId } = tab;
  const isElsewhere = runsElsewhere(agentId) || (!agentRecords.get(agentId) && tab.device !== undefined);
  return (
    <AgentBrowserView
      key={agentId}
      agentId={agentId}
      name={agentNameOf(tab)}
      isElsewhere={isElsewhere}
      trail={<BrowserMenu />}
    />
  );
}
