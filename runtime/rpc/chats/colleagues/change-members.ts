import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Conversation, Member } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Services } from '../../../services.ts';
import { ceoSeesChat } from '../../../visibility/ceo-chats.ts';
import { classifyMembers, requireAgentInSpaces } from '../../../visibility/person-rights.ts';
import { personChatView } from '../../callers/chat-caller.ts';

export function changeMembersAsPerson(services: Services, person: Person, params: ParamsOf<'chats.members'>): Member[] {
  const caller = personChatView(services, person);
  const { chat } = caller.reads(params.id);
  const { add = [], remove: named = [], lead } = params;
  const remove = named.map(caller.real);

  const onlyLeaves = remove.length === 1 && remove[0] === person.id && add.length === 0 && lead === undefined;
  if (!onlyLeaves) checkMayChange(services, person, chat, remove);
  const { agentIds, people, owner } = classifyMembers(services, person, add);
  if (lead) requireAgentInSpaces(services, person, lead);

  const changes = { add: [...agentIds, ...people, ...(owner ? [humanId] : [])], remove, lead: lead ?? undefined };
  return services.chats.setMembers(chat.id, changes, person.id).map(caller.member);
}

function checkMayChange({ db, chats }: Services, person: Person, chat: Conversation, remove: string[]): void {
  if (chat.createdBy === person.id) return;
  if (person.role === 'ceo' && ceoSeesChat(db, chat.id)) {
    if (remove.includes(humanId)) throw new OstrelError('forbidden', 'The owner leaves chats only by himself.');
  } else if (!isPersonId(chat.createdBy) || chats.isMember(chat.id, chat.createdBy)) {
    throw new OstrelError('forbidden', 'Only the one who started this chat changes its members. You can leave it.');
  }
}
