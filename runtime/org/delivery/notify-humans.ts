import { askInChat, makesTodo } from '../../../common/blocks/message/message-blocks.ts';
import { isCallNoteRow } from '../../../common/chats/call-lines.ts';
import { chatKind } from '../../../common/chats/chat-kind.ts';
import { chatLevel } from '../../../common/chats/chat-level.ts';
import { lastIdPart } from '../../../common/chats/external-ids.ts';
import { ownInChat } from '../../../common/chats/own-in-chat.ts';
import { previewText } from '../../../common/chats/preview-text.ts';
import type { LastingNotice } from '../../../common/notices.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { askedInLine } from '../../tasks/asks/asked-person.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { toldWithoutLine } from './closing-line.ts';

const previewLength = 160;

/** Tells the people in a chat of a line. */
export function notifyHumans(services: Services, line: Message, chat: ChatSummary, important: boolean): void {
  for (const { person, notice } of lineNotices(services, line, chat, important))
    services.notifications.notify({ person }, notice);
}

/** Who is told of a line, and what. What it asks one of the people in its chat is for them alone. */
export function lineNotices(
  services: Services,
  line: Message,
  chat: ChatSummary,
  important: boolean,
): { person: string; notice: LastingNotice }[] {
  const { members } = chat;
  const readers = members.filter(({ kind, memberId }) => kind === 'human' && memberId !== line.authorId);
  if (readers.length === 0 || line.authorKind === 'system' || isCallNoteRow(line) || chatKind(chat) === 'team')
    return [];

  const wantsMentions = (memberId: string) =>
    chatLevel(ownInChat(services.chats.get(chat.id)?.settings ?? {}, memberId)) === 'mentions';
  const sender = senderName(services, line);
  const isGroup = members.length > 2 || chat.task;
  const asked = askedInLine(services, line);
  const isThere = readers.some(({ memberId }) => memberId === asked);
  // Nothing else tells that an agent waits for the answer.
  const asks = asked !== undefined && askInChat(line.body) !== undefined;
  const hasTodo =
    asked !== undefined && (makesTodo(line.body) || services.tasks.repo.personTodosOfLine(line.id).length > 0);
  const toldOfEnd = toldWithoutLine(services, line);
  const body = previewText(line.body, line.attachments, previewLength);
  return readers.flatMap(({ memberId }) => {
    const mentioned = line.authorKind !== 'external' && line.mentions.includes(memberId);
    const isForOther = isThere && memberId !== asked;
    if ((line.silent || isForOther) && !mentioned) return [];
    // Agents name the person all the time; that is important only where nothing else gets through.
    const pressing =
      important || (asks && !isForOther) || (mentioned && (line.authorKind !== 'agent' || wantsMentions(memberId)));
    const kind = pressing ? 'important' : 'reply';
    if (!pressing && toldOfEnd.includes(memberId)) return [];
    // It has a notice of its own, which reaches them whatever is set.
    if (hasTodo && !isForOther && (memberId === asked || !important)) return [];
    const chatTitle = chatTitleOf(services, chat.id, memberId);
    const title = isGroup && chatTitle ? `${sender} · ${chatTitle}` : chatTitle || sender;
    const notice = { kind, title, body, conversationId: chat.id, ...(line.taskId && { taskId: line.taskId }) } as const;
    return { person: memberId, notice };
  });
}

function senderName(services: Services, { authorId, authorKind }: Message): string {
  if (authorKind === 'external') return lastIdPart(authorId);
  return knownMemberName(services, authorId) ?? (authorKind === 'human' ? 'Colleague' : authorId);
}
