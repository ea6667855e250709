import { titleFromLine } from '../../../../common/chats/chat-title.ts';
import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { companyPcOf } from '../../../visibility/company-chats.ts';
import { settingsToStore } from '../company-room-settings.ts';

/** A chat that nobody has named is called as the first line of a person in it. Says whether it is so now. */
export function titleFromFirstLine(services: Pick<Services, 'kv' | 'chats'>, line: Message): boolean {
  const { chats } = services;
  const chat = chats.get(line.conversationId);
  if (!chat || chat.titleNamed || isDirectChat(chat) || !isPersonTextLine(line)) return false;
  // The company names its chats itself, once the line is there.
  if (companyPcOf(services, chat.id) || chats.messageStore.hasPersonTextBefore(chat.id, line.seq)) return false;
  const title = titleFromLine(line.body);
  if (!title) return false;
  const settings = settingsToStore(chat.id, chat.settings);
  chats.conversationStore.update({ ...chat, title, settings, updatedAt: line.createdAt });
  return true;
}
