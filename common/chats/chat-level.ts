import type { ChatNotifications, ChatSettings } from '../records/conversation.ts';

/** Of a chat; nothing for what is about none. */
export type LevelChoice = Pick<ChatSettings, 'notifications'> | undefined;

/** How much of a chat the person lets through. Whatever goes by that asks here: notices, badges, the page's lists. */
export function chatLevel(settings: LevelChoice): ChatNotifications {
  return settings?.notifications ?? 'default';
}

export function isMuted(settings: LevelChoice): boolean {
  return chatLevel(settings) === 'off';
}
