import { chatKind } from '../../../common/chats/chat-kind.ts';
import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isCompanyRoom, isOtherHuman } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message, StatusLine } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';

export function archiveChat(services: Services, chat: Conversation): void {
  if (isCompanyRoom(chat.id)) throw new OstrelError('forbidden', 'The default company room cannot be archived.');
  const now = services.clock.now();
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

/** A line of somebody else that is important, names the person or is for them alone brings an archived main chat back. */
export function unarchiveForLine(services: Pick<Services, 'clock' | 'chats'>, line: Message): void {
  const isOthers = isAgentTextLine(line) || (line.kind === 'text' && isOtherHuman(line.authorId));
  if (!isOthers || line.state !== 'final' || line.silent) return;
  const chat = services.chats.get(line.conversationId);
  if (chat?.archivedAt === undefined || chatKind({ ...chat, members: services.chats.members(chat.id) }) !== 'main')
    return;
  const reason = reasonToComeBack(line, chat);
  if (!reason) return;
  const name = services.chats.nameOf(line.authorId);
  const texts = {
    important: `important message from ${name}`,
    mention: `${name} mentioned you`,
    direct: `${name} wrote`,
  };
  unarchiveChat(services, chat, { text: `Unarchived: ${texts[reason]}`, details: { reason, messageId: line.id } });
}

function reasonToComeBack(line: Message, { settings }: Conversation): 'important' | 'mention' | 'direct' | undefined {
  if (line.priority === 'important') return 'important';
  if (line.mentions.includes(humanId)) return 'mention';
  return settings.direct && isOtherHuman(line.authorId) ? 'direct' : undefined;
}

/** So does a to-do that somebody else made for a person after the chat was archived. */
export function unarchiveForTask(services: Services, task: Task): void {
  if (task.assigneeKind !== 'human' || task.createdBy === humanId || isClosedStatus(task.status)) return;
  const chat = task.conversationId ? services.chats.get(task.conversationId) : undefined;
  if (chat?.archivedAt === undefined || task.createdAt < chat.archivedAt) return;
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
