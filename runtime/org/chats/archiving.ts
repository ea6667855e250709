import { chatKind } from '../../../common/chats/chat-kind.ts';
import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import { everyOwnIn, ownInChat, ownInChatPatch } from '../../../common/chats/own-in-chat.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isCompanyRoom, isHumanId, isOtherHuman } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message, StatusLine } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';

export function archiveChat(services: Services, chat: Conversation, personId: string): void {
  if (isCompanyRoom(chat.id)) throw new OstrelError('forbidden', 'The default company room cannot be archived.');
  const now = services.clock.now();
  if (isOtherHuman(personId)) {
    setOwn(services, chat, personId, now);
    return;
  }
  services.chats.conversationStore.update({ ...chat, archivedAt: now, updatedAt: now });
  services.chats.emitConversation(chat.id);
}

export function unarchiveChat(
  services: Pick<Services, 'clock' | 'chats'>,
  chat: Conversation,
  why?: Omit<StatusLine, 'type'>,
): void {
  if (chat.archivedAt === undefined) return;
  services.chats.conversationStore.update({ ...chat, archivedAt: undefined, updatedAt: services.clock.now() });
  if (why) services.chats.status(chat.id, { type: 'unarchived', ...why });
  else services.chats.emitConversation(chat.id);
}

export function unarchiveAsPartner(services: Pick<Services, 'clock' | 'chats'>, id: string, personId: string): void {
  const { chats } = services;
  const chat = chats.require(id);
  if (ownInChat(chat.settings, personId).archivedAt !== undefined) setOwn(services, chat, personId, undefined);
  unarchiveChat(services, chats.require(id), {
    text: `Unarchived by ${chats.nameOf(personId)}`,
    details: { by: personId },
  });
}

function setOwn(
  { chats }: Pick<Services, 'chats'>,
  { id, settings }: Conversation,
  personId: string,
  at?: number,
): void {
  const own = { ...ownInChat(settings, personId), archivedAt: at };
  chats.update(id, { settings: ownInChatPatch(personId, own) }, personId);
}

/** A line of somebody else that is important, names the person or is for them alone brings an archived main chat back. */
export function unarchiveForLine(services: Pick<Services, 'clock' | 'chats'>, line: Message): void {
  const isWords = isAgentTextLine(line) || (line.kind === 'text' && isHumanId(line.authorId));
  if (!isWords || line.state !== 'final' || line.silent) return;
  const chat = services.chats.get(line.conversationId);
  if (!chat) return;
  const away = everyOwnIn(chat.settings).filter(({ own }) => own.archivedAt !== undefined);
  if (chat.archivedAt === undefined && away.length === 0) return;
  if (chatKind({ ...chat, members: services.chats.members(chat.id) }) !== 'main') return;
  for (const { personId } of away)
    if (reasonToComeBack(line, chat, personId)) setOwn(services, services.chats.require(chat.id), personId, undefined);
  if (chat.archivedAt !== undefined) unarchiveForOwner(services, line, services.chats.require(chat.id));
}

/** What an agent is told whose line has just been posted where the person doesn't look. */
export function unseenText({ chats }: Pick<Services, 'chats'>, line: Message): string | undefined {
  const chat = chats.get(line.conversationId);
  if (chat?.archivedAt === undefined || line.silent || !chats.isMember(chat.id, humanId)) return undefined;
  // Such as a voice room.
  const staysAway = chatKind({ ...chat, members: chats.members(chat.id) }) !== 'main';
  const way = staysAway
    ? 'What they should know I write elsewhere.'
    : 'An important one, or one that names them with @, brings the chat back.';
  return `The person has archived this chat and is not shown the line. ${way}`;
}

function unarchiveForOwner(services: Pick<Services, 'clock' | 'chats'>, line: Message, chat: Conversation): void {
  const reason = reasonToComeBack(line, chat, humanId);
  if (!reason) return;
  const name = services.chats.nameOf(line.authorId);
  const texts = {
    important: `important message from ${name}`,
    mention: `${name} mentioned you`,
    direct: `${name} wrote`,
  };
  unarchiveChat(services, chat, { text: `Unarchived: ${texts[reason]}`, details: { reason, messageId: line.id } });
}

function reasonToComeBack(
  line: Message,
  { settings }: Conversation,
  personId: string,
): 'important' | 'mention' | 'direct' | undefined {
  if (line.authorId === personId) return undefined;
  if (line.priority === 'important') return 'important';
  if (line.mentions.includes(personId)) return 'mention';
  return settings.direct && isHumanId(line.authorId) ? 'direct' : undefined;
}

/** So does a to-do that somebody else made for a person after the chat was archived. */
export function unarchiveForTask(services: Services, task: Task): void {
  const chatId = task.assigneeKind === 'human' && !isClosedStatus(task.status) && task.conversationId;
  const settings = chatId && services.chats.get(chatId)?.settings;
  if (!settings) return;
  const { assigneeId = humanId, createdBy, createdAt } = task;
  const { archivedAt: putAwayAt = Infinity } = ownInChat(settings, assigneeId);
  if (createdBy !== assigneeId && createdAt >= putAwayAt)
    setOwn(services, services.chats.require(chatId), assigneeId, undefined);
  const chat = services.chats.require(chatId);
  if (createdBy === humanId || createdAt < (chat.archivedAt ?? Infinity)) return;
  const approval = Boolean(task.widget?.accessRequestId);
  unarchiveChat(services, chat, {
    text: approval ? 'Unarchived: an approval for you' : 'Unarchived: a to-do for you',
    details: { reason: approval ? 'approval' : 'todo', taskId: task.id },
  });
}

/** For those whose lines do not bring a chat back: colleagues and outside agents. */
export function refuseArchived({ id: conversationId, archivedAt }: Conversation): void {
  if (archivedAt !== undefined)
    throw new OstrelError('conflict', 'This chat is archived.', { details: { conversationId } });
}
