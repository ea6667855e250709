import { isAgentTextLine, isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { appAnchor } from '../../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { ifBuilt } from '../../../not-built.ts';
import type { Services } from '../../../server/services.ts';
import { guarded } from '../../../storage/log/log.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { messageFileIds, reclaimFiles } from '../files/line-files.ts';
import { blockStateNamespace } from '../stores/chat-dependents.ts';
import { insertTombstone, postEditNote } from './notes.ts';

export function deleteMessage(s: Services, line: Message, actor: string): void {
  const byAuthor = actor === line.authorId;
  if (!byAuthor && actor !== humanId && actor !== systemId) {
    throw new OstrelError('forbidden', 'Only the author can delete this message.', { details: { messageId: line.id } });
  }
  const leavesTombstone = isPersonTextLine(line) && actor !== systemId;
  const takenBack = byAuthor && isAgentTextLine(line) && line.state !== 'streaming';
  s.db.tx(() => {
    removeLine(s, line, actor);
    if (leavesTombstone) insertTombstone(s, line);
    if (leavesTombstone || takenBack) postEditNote(s, line, 'deleted', actor);
    reclaimFiles(s, () => messageFileIds(line));
  });
}

export function reconcileStreamingMessages(s: Services): number {
  const streaming = s.chats.messageStore.streaming();
  for (const line of streaming) removeLine(s, line, systemId);
  guarded(s.log, 'empty answered bubbles not removed', () => {
    const empty = s.chats.messageStore.emptyAnswered();
    for (const line of empty) removeLine(s, line, systemId);
    if (empty.length > 0) s.log.info('empty answered bubbles removed', { count: empty.length });
  });
  ifBuilt(s.files)?.reconcileOrphans();
  return streaming.length;
}

function removeLine(s: Services, { id, conversationId }: Message, actor: string): void {
  s.db.tx(() => {
    s.chats.messageStore.delete(id);
    s.kv.deletePrefix(blockStateNamespace, `${id}:`);
  });
  s.db.afterCommit(() => {
    s.bus.emit('message.removed', { id, conversationId });
    s.chats.emitConversation(conversationId);
    guarded(s.log, 'mini-app to-dos of a deleted message not dropped', () => dropAppTodos(s, id, actor), {
      messageId: id,
    });
  });
}

function dropAppTodos(s: Services, messageId: string, actor: string): void {
  for (const { id, status, widget } of new TasksRepo(s.db).personTodosOfLine(messageId)) {
    if (isClosedStatus(status) || appAnchor(widget)?.messageId !== messageId) continue;
    s.tasks.finish(id, { status: 'dropped', summary: 'Its message was deleted', quiet: true }, actor);
  }
}
