import { isAgentTextLine, isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { systemId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { appAnchor } from '../../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { forgetAnswer } from '../../../tasks/asks/said-answer.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { hasOwnersSay } from '../../../visibility/partner.ts';
import { messageFileIds, reclaimFiles } from '../files/line-files.ts';
import { forgetLineWords } from '../forget-words.ts';
import { blockStateNamespace } from '../stores/chat-dependents.ts';
import { insertTombstone, postEditNote } from './post-status-line.ts';

export function deleteMessage(services: Services, line: Message, actor: string): void {
  const byAuthor = actor === line.authorId;
  if (!byAuthor && actor !== systemId && !hasOwnersSay(services, actor)) {
    throw new OstrelError('forbidden', 'Only the author can delete this message.', { details: { messageId: line.id } });
  }
  const leavesTombstone = isPersonTextLine(line) && actor !== systemId;
  const takenBack = byAuthor && isAgentTextLine(line) && line.state !== 'streaming';
  const isAnswer = line.kind === 'answer' && actor !== systemId;
  services.db.tx(() => {
    removeLine(services, line, actor);
    if (leavesTombstone) insertTombstone(services, line);
    if (leavesTombstone || takenBack || isAnswer) postEditNote(services, line, 'deleted', actor);
    reclaimFiles(services, () => messageFileIds(line));
    if (actor !== systemId) forgetAnswer(services, line, actor);
  });
}

export function reconcileStreamingMessages(services: Services): number {
  const streaming = services.chats.messageStore.streaming();
  for (const line of streaming) removeLine(services, line, systemId);
  guarded(services.log, 'empty answered bubbles not removed', () => {
    const empty = services.chats.messageStore.emptyAnswered();
    for (const line of empty) removeLine(services, line, systemId);
    if (empty.length > 0) services.log.info('empty answered bubbles removed', { count: empty.length });
  });
  services.files.reconcileOrphans();
  return streaming.length;
}

/** What an agent was writing on a PC that is gone: nobody ends it there. */
export function removeUnfinished(services: Services, agentId: string): void {
  for (const line of services.chats.messageStore.streamingElsewhere(agentId)) removeLine(services, line, systemId);
}

function removeLine(services: Services, line: Message, actor: string): void {
  deleteLine(services, line, actor);
  services.db.afterCommit(() => {
    guarded(
      services.log,
      'mini-app to-dos of a deleted message not dropped',
      () => dropAppTodos(services, line.id, actor),
      {
        messageId: line.id,
      },
    );
  });
}

/** The line alone, with all that is kept about it. */
export function deleteLine(services: Services, line: Message, actor: string): void {
  const { id, conversationId } = line;
  services.db.tx(() => {
    services.chats.messageStore.delete(id);
    services.chats.deletedPlaces.add(line);
    services.kv.deletePrefix(blockStateNamespace, `${id}:`);
    services.db.afterCommit(() => {
      services.bus.emit('message.removed', { id, conversationId });
      services.chats.emitConversation(conversationId);
    });
    forgetLineWords(services, line, actor);
  });
}

function dropAppTodos(services: Services, messageId: string, actor: string): void {
  for (const { id, status, widget } of new TasksRepo(services.db).personTodosOfLine(messageId)) {
    if (isClosedStatus(status) || appAnchor(widget)?.messageId !== messageId) continue;
    services.tasks.finish(id, { status: 'dropped', summary: 'Its message was deleted', quiet: true }, actor);
  }
}
