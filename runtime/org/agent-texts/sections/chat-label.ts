import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import { joined, quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { chatSettingWords } from '../chat-setting-words.ts';
import { lookUp } from '../look-up.ts';

const maxTitleChars = 80;
const maxMembers = 6;

/** What kind of chat it is to an agent, with whom, and what its settings mean for what is said there. */
export function chatLabel(services: Services, chat: ChatSummary, agentId: string): string {
  return joined(' – ', [whoseChat(services, chat, agentId), chatSettingWords(chat)]);
}

function whoseChat(services: Services, chat: ChatSummary, agentId: string): string {
  const others = chat.members.filter(({ memberId }) => memberId !== agentId);
  const [other] = others;
  if (other && others.length === 1 && !chat.task) {
    // The stored title: as a member sees it, the title of a chat of two always begins with the other's name.
    const name = nameOf(services, other);
    const ownTitle = chat.titleNamed && chat.title.trim() && !(name && chat.title.startsWith(name));
    return joined(' ', [`1:1 with ${memberLabel(services, other)}`, ownTitle && quoted(chat.title, maxTitleChars)]);
  }

  const title = lookUp(services, () => chatTitleOf(services, chat.id, agentId)) || 'Untitled chat';
  const leads = (member: Member | undefined) =>
    member?.role === 'lead' && !isArchived(services, member) ? ' – leads' : '';
  const members = joined(', ', [
    ...others.slice(0, maxMembers).map((member) => memberLabel(services, member) + leads(member)),
    `me${leads(chat.members.find(({ memberId }) => memberId === agentId))}`,
    others.length > maxMembers && `+${others.length - maxMembers} more`,
  ]);
  return `${kindOf(chat)} ${quoted(title, maxTitleChars)}: ${members}`;
}

function kindOf({ task, members }: ChatSummary): string {
  if (task) return 'task thread';
  return members.some(({ kind }) => kind === 'human') ? 'group' : 'agents only';
}

function memberLabel(services: Services, member: Member): string {
  const name = nameOf(services, member);
  // It stays a member, and answers nobody.
  if (member.kind !== 'human') return joined(' ', [name ?? 'an agent', isArchived(services, member) && '(archived)']);
  return name ? `${name} (person)` : 'a person';
}

function isArchived(services: Services, { memberId }: Member): boolean {
  return lookUp(services, () => services.agents.get(memberId))?.archivedAt !== undefined;
}

function nameOf(services: Services, { memberId }: Member): string | undefined {
  return lookUp(services, () => knownMemberName(services, memberId));
}
