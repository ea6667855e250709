import type { ChatSettings, Member } from '../records/conversation.ts';

type ChatKind = 'system' | 'team' | 'main';

interface ChatWithMembers {
  settings: ChatSettings;
  members: readonly Member[];
}

/** "main" chats are the person's own conversations; in "team" chats the agents work among themselves. */
export function chatKind({ settings, members }: ChatWithMembers): ChatKind {
  if (settings.system || settings.room) return 'system';
  if (settings.hiddenFromList) return 'team';
  return members.some((member) => member.kind === 'human' && member.leftAt === undefined) ? 'main' : 'team';
}

export function isHiddenChat(chat: ChatWithMembers): boolean {
  return chatKind(chat) !== 'main';
}
