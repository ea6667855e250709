import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Avatar } from '../../controls/avatars/avatar.tsx';
import { Icon } from '../../controls/icon.tsx';
import { agentRecords } from '../../data/organisation.ts';
import { tabKindIcon } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';

export function TabIcon({ tab }: { tab: WorkspaceTab }) {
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
