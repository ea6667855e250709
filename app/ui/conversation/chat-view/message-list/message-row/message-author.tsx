import { isAutomaticSender, isExternalAgentId } from '../../../../../../common/chats/external-ids.ts';
import { brief } from '../../../../../../common/text/cut-text.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { Tag } from '../../../../controls/tag.tsx';
import { authorName } from '../../../../data/organisation.ts';
import { taskRecords } from '../../../../data/tasks/task-store.ts';

export function MessageAuthor({ authorId, partId }: { authorId: string; partId?: string }) {
  const part = partId && taskRecords.get(partId);
  return (
    <header>
      <AgentAvatar agentId={authorId} size={26} />
      <b class="ellipsis">{authorName(authorId)}</b>
      {isExternalAgentId(authorId) && <Tag>{isAutomaticSender(authorId) ? 'Automatic' : 'External agent'}</Tag>}
      {part && <Tag title="The part of this task the line is about">{brief(part.title, 40)}</Tag>}
    </header>
  );
}
