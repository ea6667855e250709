import { chatTitleFor } from '../../common/chats/chat-title.ts';
import { externalName, isExternalId } from '../../common/chats/external-ids.ts';
import { humanId, isPersonId, systemId } from '../../common/ids.ts';
import type { Task } from '../../common/records/task.ts';
import { countOf } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';

/** What the texts for agents need to name members and times. */
export interface NameContext {
  zone: string;
  nameOf(memberId: string): string;
}

/** A member's own name; nothing when it has none or is unknown, so that each text picks its own words. */
export function knownMemberName(services: Services, memberId: string): string | undefined {
  if (memberId === humanId) return services.settings.get().profile.name.trim() || undefined;
  if (isExternalId(memberId)) return externalName(memberId);
  return isPersonId(memberId) ? services.people.nameOf(memberId) : services.org.get(memberId)?.name;
}

/** How texts for agents name a member. */
export function memberDisplayName(services: Services, memberId: string): string {
  if (memberId === systemId) return 'Tamsel';
  if (isExternalId(memberId)) return memberId;
  const name = knownMemberName(services, memberId);
  if (name !== undefined) return name;
  if (memberId === humanId) return 'the person';
  return isPersonId(memberId) ? 'a colleague' : memberId;
}

export function nameContext(services: Services, zone: string): NameContext {
  return { zone, nameOf: (memberId) => memberDisplayName(services, memberId) };
}

export function waitingOnWords({ waitingOn }: Pick<Task, 'waitingOn'>, names: NameContext): string {
  if (!waitingOn) return 'nothing';
  if (waitingOn.on === 'who' || waitingOn.on === 'paused') {
    return waitingOn.who ? names.nameOf(waitingOn.who) : 'someone';
  }
  return waitingOn.on === 'task' ? countOf(waitingOn.ids?.length ?? 0, 'task') : 'something outside';
}

/** A chat's title as one viewer sees it; empty when there is none. */
export function chatTitleOf(services: Services, chatId: string, viewerId: string): string {
  const chat = services.chats.get(chatId);
  return chat
    ? chatTitleFor(chat, services.chats.members(chatId), viewerId, (id) => knownMemberName(services, id))
    : '';
}

/** "Mara", "Mara and Ben", "Mara, Ben and Ida". */
export function joinNames(names: readonly string[]): string {
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}
