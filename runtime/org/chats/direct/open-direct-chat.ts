import { titleNamesMembers } from '../../../../common/chats/chat-title.ts';
import { orderedPair } from '../../../../common/chats/direct-pair.ts';
import { memberKindOf } from '../../../../common/chats/members.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isOtherHuman } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { Services } from '../../../services.ts';
import type { ChatSidesNeeds } from '../../../sync/members/chat-sides.ts';
import { isFromOtherSide } from '../../../sync/members/chat-sides.ts';
import { companyPcOf } from '../../../visibility/company-chats.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { isInCompany, requireAgent } from '../member-checks.ts';
import { directChatOf, twoMemberChats } from '../stores/direct-chat-queries.ts';

export type OpenDirectChatNeeds = ChatSidesNeeds & Pick<Services, 'db' | 'settings'>;

export function directChatIdOf(services: Pick<Services, 'db'>, a: string, b: string): string | undefined {
  return directChatOf(services.db, a, b)?.id;
}

/** The id of the one-to-one chat of two members: found (archived or not), converted from an old chat, or new. */
export function openDirectChat(services: OpenDirectChatNeeds, a: string, b: string, { createdBy = a } = {}): string {
  if (a === b) throw new OstrelError('bad_request', 'Choose someone else.');
  const pair = [a, b];
  for (const id of pair) checkDirectMember(services, id);
  const settings = { direct: true, directPair: orderedPair(a, b) };
  return services.db.tx(() => {
    const found = directChatIdOf(services, a, b);
    if (found) return found;
    const agentIds = pair.filter((id) => memberKindOf(id) === 'agent');
    const old = twoMemberChats(services.db, a, b).find(
      (chat) =>
        !chat.settings.mailboxes &&
        isUnnamed(services, chat, pair) &&
        !companyPcOf(services, chat.id) &&
        !agentIds.some((id) => isFromOtherSide(services, chat.id, id)),
    );
    if (old) return services.chats.update(old.id, { settings }, createdBy).id;
    const humans = pair.includes(humanId);
    return services.chats.create({ agentIds, humans, people: pair.filter(isOtherHuman), createdBy, settings }).id;
  });
}

function checkDirectMember(services: Pick<Services, 'db' | 'agents' | 'people'>, id: string): void {
  if (id === humanId) return;
  if (!isOtherHuman(id)) requireAgent(services, id);
  else if (!isInCompany(services, id)) {
    throw new OstrelError('not_found', 'This person is not in the organisation.', { details: { personId: id } });
  }
}

function isUnnamed(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  chat: Conversation,
  pair: string[],
): boolean {
  const names = pair.map((id) => memberDisplayName(services, id));
  return !chat.titleNamed || titleNamesMembers(chat.title, names);
}
