import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Conversation, Member } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Services } from '../../../services.ts';
import { ceoSeesChat } from '../../../visibility/ceo-chats.ts';
import { classifyMembers, requireAgentInSpaces } from '../../../visibility/colleague-chat-rights.ts';
import { colleagueChatView } from '../../callers/chat-caller.ts';

export function changeMembersAsColleague(
  services: Services,
  colleague: Person,
  params: ParamsOf<'chats.members'>,
): Member[] {
  const caller = colleagueChatView(services, colleague);
  const { chat } = caller.reads(params.id);
  const { add = [], remove: named = [], lead } = params;
  const remove = named.map(caller.real);

  const onlyLeaves = remove.length === 1 && remove[0] === colleague.id && add.length === 0 && lead === undefined;
  if (!onlyLeaves) checkMayChange(services, colleague, chat, remove);
  const { agentIds, people, owner } = classifyMembers(services, colleague, add);
  if (lead) requireAgentInSpaces(services, colleague, lead);

  const changes = { add: [...agentIds, ...people, ...(owner ? [humanId] : [])], remove, lead: lead ?? undefined };
  return services.chats.setMembers(chat.id, changes, colleague.id).map(caller.member);
}

function checkMayChange({ db, chats }: Services, colleague: Person, chat: Conversation, remove: string[]): void {
  if (chat.createdBy === colleague.id) return;
  if (colleague.role === 'ceo' && ceoSeesChat(db, chat.id)) {
    if (remove.includes(humanId)) throw new OstrelError('forbidden', 'The owner leaves chats only by himself.');
  } else if (!isPersonId(chat.createdBy) || chats.isMember(chat.id, chat.createdBy)) {
    throw new OstrelError('forbidden', 'Only the one who started this chat changes its members. You can leave it.');
  }
}
