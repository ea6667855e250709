import { humanId, isPersonId, systemId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { PeopleService } from './people-service.ts';
import { followOwnersName, settleNames } from './person-names.ts';

export function setupPeople(services: Services): PeopleService {
  const people = new PeopleService(services);
  people.ensureOwner();
  settleNames(services, people.repo);
  followOwnersName(services, people);
  services.bus.on('message.created', (message) =>
    guarded(services.log, 'people: chat audit failed', () => recordChatChange(services, message)),
  );
  return people;
}

/** A colleague's audit trail tells which chats they were put into or taken out of, and where the owner came in. */
function recordChatChange({ chats, people }: Services, { kind, meta, conversationId }: Message): void {
  const { status } = meta;
  if (kind !== 'status' || !status?.details) return;
  const added = status.type === 'member_added';
  if (!added && status.type !== 'member_removed') return;

  const { memberId, by, takeover } = status.details;
  const record = (personId: string, action: string) =>
    people.record(personId, typeof by === 'string' ? by : systemId, action, { conversationId });
  if (added && memberId === humanId && takeover === true) {
    const everInChat = chats.conversationStore.members(conversationId, true).map((member) => member.memberId);
    for (const personId of everInChat.filter(isPersonId)) record(personId, 'owner_joined_chat');
  }
  if (isPersonId(memberId)) record(String(memberId), added ? 'chat_added' : 'chat_removed');
}
