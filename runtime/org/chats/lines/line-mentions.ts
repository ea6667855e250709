import { type Called, calledAgent, calledOwner, mentionsIn } from '../../../../common/chats/mentions.ts';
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
  const people = services.people.list().map(({ id, name }) => ({ id, names: [name] }));
  const others = authorId === humanId ? [...services.agents.list().map(calledAgent), ...people] : [];
  return mentionsOf(services, services.chats.members(conversationId), authorId, body, others);
}

/** The members other than the author whom a body names with "@". */
export function mentionsOf(
  services: Pick<Services, 'chats' | 'settings' | 'agents'>,
  members: readonly Pick<Member, 'memberId'>[],
  authorId: string,
  body: string,
  absent: readonly Called[] = [],
): string[] {
  if (!body.includes('@')) return [];
  const candidates = members.flatMap(({ memberId: id }) => {
    if (id === authorId) return [];
    if (id === humanId) return calledOwner(services.settings.get().profile.name);
    const agent = services.agents.get(id);
    return agent ? calledAgent(agent) : { id, names: [services.chats.nameOf(id)] };
  });
  return mentionsIn(body, candidates, absent);
}
