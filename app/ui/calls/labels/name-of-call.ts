import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { authorName } from '../../data/organisation.ts';
import { namesShort } from './call-record-texts.ts';

/** A call goes by its chat. In the one that all calls without a chat of their own share, it goes by who is in it. */
export function nameOfCall(chat: Chat | undefined, agentIds: readonly string[], unknown = 'Call'): string {
  if (!chat) return unknown;
  return (chat.settings.calls && namesShort(agentIds.map(authorName))) || chatTitle(chat);
}
