import { useState } from 'preact/hooks';
import { listPart } from '../../../../common/list-part.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { ListHeading, ListRow } from '../../controls/layout/list-row.tsx';
import { MoreButton } from '../../controls/more-button.tsx';
import { SearchMarks } from '../../controls/search-marks.tsx';
import { allAgentsById, authorName } from '../../data/organisation.ts';
import { hitPlace } from '../message-search/hit-texts.ts';
import { MessageHit } from '../message-search/message-hit.tsx';
import { saysEnough, useMessageSearch } from '../message-search/use-message-search.ts';
import type { ChatCandidate } from '../new-chat/chat-candidates.ts';
import { chatCandidates } from '../new-chat/chat-candidates.ts';
import { messageAgent } from '../new-chat/create-chat.ts';
import { mayMessage } from '../new-chat/may-message.ts';
import { profileTarget } from '../profile-target.ts';

const agentsAtOnce = 8;

/** What a search of the list finds besides chats. It stands `alone` when no chat was found. */
export function SearchHits({ query, alone }: { query: string; alone: boolean }) {
  const [wish, setWish] = useState({ query, count: agentsAtOnce });
  const count = wish.query === query ? wish.count : agentsAtOnce;
  const found = chatCandidates(query);
  const { items: agents, more } = listPart(found, count);
  const { items: hits = [], waiting, error, showMore } = useMessageSearch(saysEnough(query) ? query : undefined);
  return (
    <>
      {agents.length > 0 && (
        <section aria-label="People">
          <ListHeading>People</ListHeading>
          {agents.map((agent) => (
            <AgentHit key={agent.id} agent={agent} query={query} />
          ))}
          {more && <MoreButton onClick={() => setWish({ query, count: count + agentsAtOnce })} />}
        </section>
      )}
      {hits.length > 0 && (
        <section aria-label="Messages">
          <ListHeading>Messages</ListHeading>
          {hits.map((hit) => (
            <MessageHit key={hit.message.id} hit={hit} query={query} place={hitPlace(hit)} />
          ))}
          {showMore && <MoreButton onClick={showMore} />}
        </section>
      )}
      {(error || (alone && agents.length + hits.length === 0 && !waiting)) && (
        <EmptyState>{error ?? 'No matches'}</EmptyState>
      )}
    </>
  );
}

function AgentHit({ agent: { id, name, line }, query }: { agent: ChatCandidate; query: string }) {
  const managerId = allAgentsById.value.get(id)?.managerId;
  const about = presentTexts([line, managerId && `In ${authorName(managerId)}'s team`]).join(' · ');
  const canMessage = mayMessage(id);
  const message = () => canMessage && messageAgent(id);
  return (
    <div class="line">
      <ListRow
        class="grow"
        lead={<AgentAvatar agentId={id} size={32} />}
        label={<SearchMarks text={name} query={query} />}
        hint={about && <SearchMarks text={about} query={query} />}
        onClick={profileTarget(id)?.open ?? message}
      />
      {canMessage && (
        <Button variant="ghost" onClick={message}>
          Message
        </Button>
      )}
    </div>
  );
}
