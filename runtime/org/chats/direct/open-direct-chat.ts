import { titleNamesMembers } from '../../../../common/chats/chat-title.ts';
import { orderedPair } from '../../../../common/chats/direct-pair.ts';
import { memberKindOf } from '../../../../common/chats/members.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { Services } from '../../../server/services.ts';
import { memberDisplayName } from '../../names.ts';
import { isActivePerson } from '../../people/people-store.ts';
import { requireAgent } from '../member-checks.ts';
import { directChatOf, twoMemberChats } from '../stores/direct-chat-queries.ts';

export function directChatIdOf(s: Services, a: string, b: string): string | undefined {
  return directChatOf(s.db, a, b)?.id;
}

/** The id of the one-to-one chat of two members: found (archived or not), converted from an old chat, or new. */
export function openDirectChat(s: Services, a: string, b: string, { createdBy = a } = {}): string {
  if (a === b) throw new OstrelError('bad_request', 'Choose someone else.');
  const pair = [a, b];
  for (const id of pair) checkDirectMember(s, id);
  const settings = { direct: true, directPair: orderedPair(a, b) };
  return s.db.tx(() => {
    const found = directChatIdOf(s, a, b);
    if (found) return found;
    const old = twoMemberChats(s.db, a, b).find((chat) => isUnnamed(s, chat, pair));
    if (old) return s.chats.update(old.id, { settings }, createdBy).id;
    const agentIds = pair.filter((id) => memberKindOf(id) === 'agent');
    const humans = pair.includes(humanId);
    return s.chats.create({ agentIds, humans, people: pair.filter(isPersonId), createdBy, settings }).id;
  });
}

function checkDirectMember(s: Services, id: string): void {
  if (id === humanId) return;
  if (!isPersonId(id)) requireAgent(s, id);
  else if (!isActivePerson(s.db, id)) {
    throw new OstrelError('not_found', 'This person is not in the organisation.', { details: { personId: id } });
  }
}

function isUnnamed(s: Services, chat: Conversation, pair: string[]): boolean {
  const names = pair.map((id) => memberDisplayName(s, id));
  return !chat.titleNamed || titleNamesMembers(chat.title, names);
}
