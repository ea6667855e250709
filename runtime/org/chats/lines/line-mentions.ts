import { mentionsIn, ownerMentionNames } from '../../../../common/chats/mentions.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Member } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';

/** Whom a changed line is for: those whom it names now, and those who were meant by more than its old words. */
export function mentionsAfterEdit(
  services: Pick<Services, 'chats' | 'settings'>,
  { conversationId, authorId, body, mentions }: Message,
  changed: string,
): string[] {
  const members = services.chats.members(conversationId);
  const [before, now] = [body, changed].map((text) => mentionsOf(services, members, authorId, text));
  return [...new Set([...mentions.filter((id) => !before?.includes(id)), ...(now ?? [])])];
}

/** The members other than the author whom a body names with "@". */
export function mentionsOf(
  services: Pick<Services, 'chats' | 'settings'>,
  members: readonly Member[],
  authorId: string,
  body: string,
): string[] {
  if (!body.includes('@')) return [];
  const candidates = members.flatMap(({ memberId: id }) => {
    if (id === authorId) return [];
    const names =
      id === humanId ? ownerMentionNames(services.settings.get().profile.name) : [services.chats.nameOf(id)];
    return names.map((name) => ({ id, name }));
  });
  return mentionsIn(body, candidates);
}
