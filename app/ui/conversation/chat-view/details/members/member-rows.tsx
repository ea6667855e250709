import { externalName } from '../../../../../../common/chats/external-ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { chatSpace } from '../../../../../../common/records/side-tabs.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { Icon } from '../../../../controls/icon.tsx';
import { sectionOf } from '../../../../controls/menus/menu-sections.ts';
import { Tag } from '../../../../controls/tag.tsx';
import { agentMembers } from '../../../../data/chats/chat-members.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { workplaceOf } from '../../../../data/company-pcs.ts';
import { offer, type RecordMenu } from '../../../../data/may-change.ts';
import { allAgentsById, authorName, chatRunAgents, peopleById } from '../../../../data/organisation.ts';
import { openAgentBrowser } from '../../../../pane/tabs/open-pane.ts';
import { MemberName } from '../../../member-name.tsx';
import { profileTarget } from '../../../profile-target.ts';
import { DetailsRow } from '../details-row.tsx';
import { removeMemberItem, updateChatMembers } from './change-members.ts';

interface MemberRowProps {
  chat: Chat;
  member: Member;
  canEdit: boolean;
}

const leadMeaning = 'Answers messages without @mention';

export function AgentMemberRow({ chat, member: { memberId, role }, canEdit }: MemberRowProps) {
  const agent = allAgentsById.value.get(memberId);
  const name = authorName(memberId);
  const profile = profileTarget(memberId);
  const makeLead = () => updateChatMembers(chat, { lead: memberId }, 'Could not change the lead');
  const openBrowser = () => openAgentBrowser(memberId, chatSpace(chat.id));
  const menu: RecordMenu[number] = sectionOf([
    profile !== undefined && offer(chat, 'reads', { label: profile.title, onSelect: profile.open }),
    offer(workplaceOf(agent ?? {}), 'browser.list', { label: 'Browser', onSelect: openBrowser }),
    canEdit &&
      role !== 'lead' &&
      offer(chat, 'chats.members', { label: 'Make lead', description: leadMeaning, onSelect: makeLead }),
    canEdit &&
      agentMembers(chat).length > 1 &&
      removeMemberItem(chat, memberId, { name, body: 'Earlier messages stay in the chat.' }),
  ]);
  const working = chatRunAgents(chat.id).includes(memberId);
  return (
    <DetailsRow
      name={name}
      menu={menu}
      lead={<AgentAvatar agentId={memberId} size={32} working={working} onClick={profile?.open} />}
    >
      <div class="line">
        <MemberName name={name} onOpen={profile?.open} />
        {role === 'lead' && (
          <Tag tone="info" title={leadMeaning}>
            Lead
          </Tag>
        )}
      </div>
      <small class="ellipsis">{agent?.role || agent?.team}</small>
    </DetailsRow>
  );
}

export function ExternalMemberRow({ chat, member: { memberId }, canEdit }: MemberRowProps) {
  const name = externalName(memberId);
  const remove = removeMemberItem(chat, memberId, {
    name,
    description: 'Its token stops working',
    body: 'Its token stops working at once. Earlier messages stay in the chat.',
    failure: 'Could not remove the external agent',
  });
  return (
    <DetailsRow name={name} menu={sectionOf([canEdit && remove])} lead={<Icon name="plug" />}>
      <MemberName name={name} />
      <small>External agent</small>
    </DetailsRow>
  );
}

export function PersonMemberRow({ chat, member: { memberId }, canEdit }: MemberRowProps) {
  const person = peopleById.value.get(memberId);
  const name = person?.name ?? 'Former colleague';
  const open = profileTarget(memberId)?.open;
  const remove = removeMemberItem(chat, memberId, {
    name,
    description: 'They no longer see this chat',
    body: 'They no longer see this chat. Earlier messages stay.',
  });
  return (
    <DetailsRow
      name={name}
      menu={sectionOf([canEdit && remove])}
      lead={<AgentAvatar agentId={memberId} size={32} onClick={open} />}
    >
      <MemberName name={name} onOpen={open} />
      <small class="ellipsis">{person?.title || (person?.owner ? 'Owner' : 'Person')}</small>
    </DetailsRow>
  );
}
