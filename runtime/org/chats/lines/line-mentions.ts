import { mentionsIn, ownerMentionNames } from '../../../../common/chats/mentions.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Member } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';

/** Whom a changed line is for: those whom it names now, and those who were meant by more than its old words. */
export function mentionsAfterEdit(
  services: Pick<Services, 'chats' | 'settings' | 'agents'>,
  { conversationId, authorId, body, mentions }: Pick<Message, 'conversationId' | 'authorId' | 'body' | 'mentions'>,
  changed: string,
  named = (text: string) => mentionsOf(services, services.chats.members(conversationId), authorId, text),
): string[] {
  const [before, now] = [named(body), named(changed)];
  // Somebody may go by a name of the old words that was another one's when they were written.
  const stay = mentions.filter((id) => !before.includes(id) || now.includes(id));
  return [...new Set([...stay, ...now.filter((id) => !before.includes(id))])];
}

/** Whom a line names that goes out later. Somebody may join the chat until then. */
export function mentionsAhead(
  services: Pick<Services, 'chats' | 'settings' | 'agents' | 'people'>,
  { conversationId, authorId, body }: Pick<Message, 'conversationId' | 'authorId' | 'body'>,
): string[] {
  const others = authorId === humanId ? [...services.agents.list(), ...services.people.list()] : [];
  return mentionsOf(services, services.chats.members(conversationId), authorId, body, others);
}

/** The members other than the author whom a body names with "@". */
export function mentionsOf(
  services: Pick<Services, 'chats' | 'settings' | 'agents'>,
  members: readonly Pick<Member, 'memberId'>[],
  authorId: string,
  body: string,
  absent: readonly { id: string; name: string }[] = [],
): string[] {
  if (!body.includes('@')) return [];
  const candidates = members.flatMap(({ memberId: id }) => {
    if (id === authorId) return [];
    if (id === humanId) return ownerMentionNames(services.settings.get().profile.name).map((name) => ({ id, name }));
    // The whole record, as the page gives it: both go by all that an agent is called.
    return services.agents.get(id) ?? { id, name: services.chats.nameOf(id) };
  });
  return mentionsIn(body, candidates, absent);
}
