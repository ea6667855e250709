import { isAutomaticSender, isExternalAgentId } from '../../../../../../common/chats/external-ids.ts';
import { brief } from '../../../../../../common/text/cut-text.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { Tag } from '../../../../controls/tag.tsx';
import { authorName } from '../../../../data/organisation.ts';
import { taskRecords } from '../../../../data/tasks/task-store.ts';
import { MemberName } from '../../../member-name.tsx';
import { profileTarget } from '../../../profile-target.ts';

export function MessageAuthor({ authorId, partId }: { authorId: string; partId?: string }) {
  const part = partId && taskRecords.get(partId);
  const open = profileTarget(authorId)?.open;
  return (
    <header>
      <AgentAvatar agentId={authorId} size={26} onClick={open} />
      <MemberName name={authorName(authorId)} onOpen={open} />
      {isExternalAgentId(authorId) && <Tag>{isAutomaticSender(authorId) ? 'Automatic' : 'External agent'}</Tag>}
      {part && <Tag title="The part of this task the line is about">{brief(part.title, 40)}</Tag>}
    </header>
  );
}
