import { useState } from 'preact/hooks';
import { crossings } from '../../../../../../common/devices/crossings.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { EmptyState } from '../../../../controls/empty-state.tsx';
import { SearchField } from '../../../../controls/fields/search-field.tsx';
import { Popover, returnFocus } from '../../../../controls/layers/popover.tsx';
import { usePopover } from '../../../../controls/layers/use-popover.ts';
import { ListRow } from '../../../../controls/layout/list-row.tsx';
import { moveMenuFocus } from '../../../../controls/menus/menu.tsx';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { joinCandidates } from '../../../new-chat/chat-candidates.ts';
import { updateChatMembers } from './change-members.ts';
import './add-member-picker.css';

export function AddMemberPicker({ chat }: { chat: Chat }) {
  const { button, popover } = usePopover('dialog');

  function add(memberId: string): void {
    popover.onClose();
    returnFocus(popover);
    void updateChatMembers(chat, { add: [memberId] }, 'Could not add the member');
  }

  return (
    <>
      <ListRow icon="user-plus" label="Add member" {...button} />
      <Popover {...popover} class="add-member-picker" label="Add member" width={300} onKeyDown={moveMenuFocus}>
        <Candidates chat={chat} onPick={add} />
      </Popover>
    </>
  );
}

function Candidates({ chat, onPick }: { chat: Chat; onPick(memberId: string): void }) {
  const [query, setQuery] = useState('');
  const label = 'Search agents and people';
  const candidates = joinCandidates(chat, query).sort((a, b) => Number(a.isAgent) - Number(b.isAgent));

  function onKeyDown(event: KeyboardEvent): void {
    const agent = candidates.find(({ isAgent }) => isAgent);
    if (event.key !== 'Enter' || !agent) return;
    event.preventDefault();
    onPick(agent.id);
  }

  return (
    <>
      <SearchField
        takesFocus
        label={label}
        placeholder={label}
        query={query}
        onQuery={setQuery}
        onKeyDown={onKeyDown}
      />
      <ul aria-label="Agents and people">
        {candidates.map(({ id, name, line }) => (
          <li key={id}>
            <ListRow
              class="menu-item"
              lead={<AgentAvatar agentId={id} size={26} />}
              label={name}
              hint={line}
              onClick={() => onPick(id)}
            />
          </li>
        ))}
      </ul>
      {candidates.some(({ isAgent }) => !isAgent) && <small>People also get {crossings.notes.theirs}</small>}
      {candidates.length === 0 && (
        <EmptyState>{query.trim() ? 'No matches' : 'No one else can join this chat'}</EmptyState>
      )}
    </>
  );
}
