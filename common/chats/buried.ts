import type { ChatSettings } from '../records/conversation.ts';

/**
 * The settings of a deleted chat whose lines are still being deleted. They need its row, and nobody else sees it: it has
 * no members, and `system` closes it to a colleague who reads all open chats.
 */
export const buriedSettings = { buried: true, system: true };

export function isBuriedChat(settings: ChatSettings): boolean {
  return 'buried' in settings;
}
