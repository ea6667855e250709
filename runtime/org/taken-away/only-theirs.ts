import type { Services } from '../../services.ts';
import { hasLeft } from '../../visibility/colleague-turn.ts';

/** Whether anybody but agents reads the chat. */
export function hasReaders({ chats }: Pick<Services, 'chats'>, chatId: string): boolean {
  return chats.members(chatId).some(({ kind }) => kind !== 'agent');
}

/** Of those behind some work: nobody else is left who wanted it. */
export function isOnlyFor(
  services: Pick<Services, 'people' | 'numbers'>,
  personId: string,
  behind: readonly string[] = [],
): boolean {
  return behind.length > 0 && behind.every((id) => id === personId || hasLeft(services, id));
}
