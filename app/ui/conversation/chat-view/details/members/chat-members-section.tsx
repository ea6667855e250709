import { useState } from 'preact/hooks';
import { isDirectChat } from '../../../../../../common/chats/direct-pair.ts';
import { isExternalAgentId } from '../../../../../../common/chats/external-ids.ts';
import { humanId } from '../../../../../../common/ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { countOf } from '../../../../../../common/text/cut-text.ts';
import { Field } from '../../../../controls/fields/field.tsx';
import { ListHeading, ListRow } from '../../../../controls/layout/list-row.tsx';
import { Select } from '../../../../controls/select/select.tsx';
import { activeMembers } from '../../../../data/chats/chat-members.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { mayCall } from '../../../../data/may-change.ts';
import { newChatRequest } from '../../../../foundation/page-signals.ts';
import { canStartChats } from '../../../../frame/overlays/overlays.ts';
import { updateChat } from '../../../chat-menu/change-chat.ts';
import { AddMemberPicker } from './add-member-picker.tsx';
import { canChangeMembers } from './change-members.ts';
import { ExternalAgentForm } from './external-agent-form.tsx';
import { AgentMemberRow, ExternalMemberRow, PersonMemberRow } from './member-rows.tsx';

const historyChoices = [
  { value: 'join', label: 'From when they join' },
  { value: 'full', label: 'The whole chat' },
] as const;

export function ChatMembersSection({ chat }: { chat: Chat }) {
  const [connecting, setConnecting] = useState(false);
  const { system } = chat.settings;
  const direct = isDirectChat(chat);
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  const agents = others.filter(({ kind }) => kind === 'agent');
  const externals = others.filter(({ memberId }) => isExternalAgentId(memberId));
  const people = others.filter(({ kind }) => kind === 'human');
  const canEdit = canChangeMembers(chat);
  const canConnect = mayCall(chat, 'chats.connectExternal') && !system && chat.archivedAt === undefined;
  const row = (member: Member) => ({ chat, member, canEdit });
  const startGroup = () =>
    (newChatRequest.value = { agentIds: [...agents, ...people].map(({ memberId }) => memberId) });
  return (
    <section aria-label="Members">
      <ListHeading>{countOf(agents.length + externals.length + people.length, 'member')}</ListHeading>
      {canEdit && !direct && <AddMemberPicker chat={chat} />}
      {direct && canStartChats() && <ListRow icon="users-three" label="Start a group with them" onClick={startGroup} />}
      {canConnect && !connecting && (
        <ListRow icon="plug" label="Connect external agent" onClick={() => setConnecting(true)} />
      )}
      {connecting && <ExternalAgentForm chat={chat} onClose={() => setConnecting(false)} />}
      <ul>
        {agents.map((member) => (
          <AgentMemberRow key={member.memberId} {...row(member)} />
        ))}
        {externals.map((member) => (
          <ExternalMemberRow key={member.memberId} {...row(member)} />
        ))}
        {people.map((member) => (
          <PersonMemberRow key={member.memberId} {...row(member)} />
        ))}
      </ul>
      {(canEdit || people.length > 0) && mayCall(chat, 'chats.update settings.history') && !system && (
        <HistorySetting chat={chat} />
      )}
    </section>
  );
}

function HistorySetting({ chat }: { chat: Chat }) {
  const label = 'People added later see';
  return (
    <Field label={label}>
      {({ id }) => (
        <Select
          native
          id={id}
          label={label}
          options={historyChoices}
          value={chat.settings.history ?? 'join'}
          onChange={(history) => updateChat(chat, { settings: { history } })}
        />
      )}
    </Field>
  );
}
