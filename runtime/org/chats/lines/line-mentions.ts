import { mentionsIn, ownerMentionNames } from '../../../../common/chats/mentions.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Member } from '../../../../common/records/conversation.ts';
import type { Services } from '../../../services.ts';

/** The members other than the author whom a body names with "@". */
export function mentionsOf(services: Services, members: readonly Member[], authorId: string, body: string): string[] {
  if (!body.includes('@')) return [];
  const candidates = members.flatMap(({ memberId: id }) => {
    if (id === authorId) return [];
    const names =
      id === humanId ? ownerMentionNames(services.settings.get().profile.name) : [services.chats.nameOf(id)];
    return names.map((name) => ({ id, name }));
  });
  return mentionsIn(body, candidates);
}
