import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Icon } from '../../controls/icon.tsx';
import { tabKindIcon } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';

export function TabIcon({ tab }: { tab: WorkspaceTab }) {
  return tab.kind === 'agent' ? (
    <span aria-hidden="true">
      <AgentAvatar agentId={tab.agentId} size={16} />
    </span>
  ) : (
    <Icon name={tabKindIcon(tab)} size={16} />
  );
}
