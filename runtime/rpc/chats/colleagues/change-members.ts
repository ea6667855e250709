import { OstrelError } from '../../../../common/errors.ts';
import {
  type Params,
  readId,
  readOptionalId,
  readOptionalIdList,
  readOptionalMemberIds,
} from '../../../../common/fields/params.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Conversation, Member } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { MemberChanges } from '../../../org/chats/member-changes.ts';
import type { Services } from '../../../services.ts';
import { ceoSeesChat } from '../../../sync/visibility/ceo-chats.ts';
import { personChatView } from '../../callers/chat-caller.ts';
import { classifyMembers, requireAgentInSpaces } from './person-rights.ts';

export function readMemberChanges(params: Params): MemberChanges {
  return {
    add: readOptionalIdList(params, 'add', 50),
    remove: readOptionalMemberIds(params, 'remove', 50),
    lead: readOptionalId(params, 'lead'),
  };
}

export function changeMembersAsPerson(services: Services, person: Person, params: Params): Member[] {
  const caller = personChatView(services, person);
  const { chat } = caller.reads(readId(params));
  const { add = [], remove: named = [], lead } = readMemberChanges(params);
  const remove = named.map(caller.real);

  const onlyLeaves = remove.length === 1 && remove[0] === person.id && add.length === 0 && !('lead' in params);
  if (!onlyLeaves) checkMayChange(services, person, chat, remove);
  const { agentIds, people, owner } = classifyMembers(services, person, add);
  if (lead !== undefined) requireAgentInSpaces(services, person, lead);

  const changes = { add: [...agentIds, ...people, ...(owner ? [humanId] : [])], remove, lead };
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
