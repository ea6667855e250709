import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Avatar } from '../../controls/avatars/avatar.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { agentRecords } from '../../data/organisation.ts';
import { tabKindIcon } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { websiteOf } from '../websites/websites-here.ts';

/** With `sound` it tells first of all what is to be heard. */
export function TabIcon({ tab, sound }: { tab: WorkspaceTab; sound?: boolean }) {
  const page = websiteOf(tab);
  if (sound && (page?.muted || page?.audible))
    return <Icon name={page.muted ? 'speaker-slash' : 'speaker-high'} size={16} />;
  if (page?.loading) return <Spinner size={14} />;
  if (page?.favicon) return <img src={page.favicon} alt="" width={16} height={16} />;
  return tab.kind === 'agent' ? (
    <span aria-hidden="true">
      {tab.name && !agentRecords.get(tab.agentId) ? (
        <Avatar name={tab.name} seed={tab.agentId} agent size={16} />
      ) : (
        <AgentAvatar agentId={tab.agentId} size={16} />
      )}
    </span>
  ) : (
    <Icon name={tabKindIcon(tab)} size={16} />
  );
}
