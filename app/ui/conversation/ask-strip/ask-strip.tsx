import { isImportantAsk } from '../../../../common/blocks/ask-rules.ts';
import { humanId } from '../../../../common/ids.ts';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';

const LazyBand = lazyView(async () => (await import('./ask-band.tsx')).AskBand);

/** The question that waits for the person: in a task's room any of the task's, elsewhere only an important one. */
export function AskStrip({ chatId }: { chatId: string }) {
  const asks = humanTodos.value.filter(({ messageId, status }) => messageId && status === 'open');
  const inRoom = chatsById.get(chatId)?.task === true;
  const ofRoom = (todo: TaskRecord) => rootTaskId(todo) === chatId || todo.conversationId === chatId;
  const roomAsks = inRoom ? asks.filter((todo) => ofRoom(todo) && todo.createdBy !== humanId) : [];
  const todo =
    roomAsks[0] ??
    asks.findLast(({ conversationId, widget }) => conversationId === chatId && widget && isImportantAsk(widget));
  return todo ? <LazyBand chatId={chatId} todo={todo} inRoom={inRoom} more={roomAsks.length - 1} /> : null;
}
