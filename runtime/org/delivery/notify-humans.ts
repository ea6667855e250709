import { askInChat, makesTodo } from '../../../common/blocks/message/message-blocks.ts';
import { isCallNoteRow } from '../../../common/chats/call-lines.ts';
import { chatKind } from '../../../common/chats/chat-kind.ts';
import { lastIdPart } from '../../../common/chats/external-ids.ts';
import { previewText } from '../../../common/chats/preview-text.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { chatTitleOf } from '../chats/chat-title-of.ts';
import { knownMemberName } from '../member-names.ts';

const previewLength = 160;

/** Tells the owner and the colleagues in a chat of a line. */
export function notifyHumans(services: Services, line: Message, chat: ChatSummary, important: boolean): void {
  const { members } = chat;
  const readers = members.filter(({ kind, memberId }) => kind === 'human' && memberId !== line.authorId);
  if (readers.length === 0 || line.authorKind === 'system' || isCallNoteRow(line) || chatKind(chat) === 'team') return;

  // The owner's choice for this chat is theirs alone.
  const level = (memberId: string) => (memberId === humanId ? chat.settings.notifications : undefined);
  const sender = senderName(services, line);
  const isGroup = members.length > 2 || chat.task;
  // Nothing else tells that an agent waits for the answer.
  const asks = line.authorKind === 'agent' && !line.meta.offer && askInChat(line.body) !== undefined;
  const hasTodo = line.authorKind === 'agent' && readers.length === 1 && makesTodo(line.body);
  const body = previewText(line.body, line.attachments, previewLength);
  for (const { memberId } of readers) {
    const mentioned = line.authorKind !== 'external' && line.mentions.includes(memberId);
    if (line.silent && !mentioned) continue;
    // Agents name the person all the time; that is important only where nothing else gets through.
    const pressing =
      important || asks || (mentioned && (line.authorKind !== 'agent' || level(memberId) === 'mentions'));
    const kind = pressing ? 'important' : 'reply';
    if (hasTodo && kind === 'reply') continue;
    const chatTitle = chatTitleOf(services, chat.id, memberId);
    const title = isGroup && chatTitle ? `${sender} · ${chatTitle}` : chatTitle || sender;
    const notice = { kind, title, body, conversationId: chat.id, ...(line.taskId && { taskId: line.taskId }) } as const;
    if (memberId === humanId) services.notifications.notify(notice);
    else services.bus.emit('person.notice', { personId: memberId, ...notice });
  }
}

function senderName(services: Services, { authorId, authorKind }: Message): string {
  if (authorKind === 'external') return lastIdPart(authorId);
  return knownMemberName(services, authorId) ?? (authorKind === 'human' ? 'Colleague' : authorId);
}
