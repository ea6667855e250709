import { useEffect } from 'preact/hooks';
import { runOrNotify, showToast, undoMs } from '../../controls/notices/toasts.ts';
import { agentRecords } from '../../data/organisation.ts';
import { agentBrowserFeed } from '../../live/feed/agent-browser-feed.ts';
import { runsElsewhere } from '../../live/feed/runs-elsewhere.ts';
import { handBackBrowser } from '../../live/remote/hand-back.ts';
import { isHeldHere } from '../../live/remote/page-seat.ts';
import { PaneNote } from '../contents/pane-content.tsx';
import { spaceOfTab } from '../tabs/tab-store.ts';
import { agentNameOf } from '../tabs/tab-titles.ts';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { BrowserMenu } from '../toolbar/browser-menu.tsx';
import { AgentBrowserView } from './agent-browser-view.tsx';
import { showsLiveBrowser } from './may-watch.ts';

export function AgentBrowserTab({ tab }: { tab: PanelTab<'agent'> }) {
  useEffect(
    () => () => {
      if (spaceOfTab(tab.id) === undefined) offerHandBack(tab);
    },
    [],
  );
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

/** Whoever closes the tab while they use the browser still has it, and the agent waits for it. */
function offerHandBack(tab: PanelTab<'agent'>): void {
  const { agentId } = tab;
  const { takeover } = agentBrowserFeed.last(agentId)?.state ?? {};
  if (!isHeldHere(takeover)) return;
  const run = () => runOrNotify(() => handBackBrowser(agentId), 'Could not hand the browser back');
  showToast({ title: `You still have ${agentNameOf(tab)}'s browser`, action: { label: 'Hand back', run } }, undoMs);
}
