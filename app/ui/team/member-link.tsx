import { AgentAvatar } from '../controls/avatars/agent-avatar.tsx';
import { memo } from '../controls/memo.ts';
import { agentRecords, authorName, isAgentWorking } from '../data/organisation.ts';
import { goTo } from '../foundation/routes/router.ts';
import { AiTag } from './ai-tag.tsx';
import './member-link.css';

/** An agent or a person by face and name; a button to their page unless `fixed`. */
export const MemberLink = memo(function MemberLink({
  id,
  fixed,
  label = authorName(id),
}: {
  id: string;
  fixed?: boolean;
  label?: string;
}) {
  const isAgent = agentRecords.has(id);
  const face = (
    <>
      <span aria-hidden="true">
        <AgentAvatar agentId={id} size={20} working={isAgentWorking(id)} />
      </span>
      <span class="ellipsis">{label}</span>
      {isAgent && <AiTag />}
    </>
  );
  if (fixed) return <span class="member-link">{face}</span>;
  return (
    <button type="button" class="member-link" onClick={() => (isAgent ? goTo.agent(id) : goTo.person(id))}>
      {face}
    </button>
  );
});

export function MemberLinks({ ids }: { ids: readonly string[] }) {
  return (
    <div class="member-links">
      {ids.map((id) => (
        <MemberLink key={id} id={id} />
      ))}
    </div>
  );
}
