import { isImportantAsk } from '../../../../common/blocks/ask-rules.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';
import { roomAsks } from './room-asks.ts';

const LazyBand = lazyView(async () => (await import('./ask-band.tsx')).AskBand);

/** The question that waits for the person: in a task's room any of the task's, elsewhere only an important one. */
export function AskStrip({ chatId }: { chatId: string }) {
  const asks = humanTodos.value.filter(({ messageId, status }) => messageId && status === 'open');
  const inRoom = chatsById.get(chatId)?.task === true;
  const ofRoom = inRoom ? roomAsks(chatId) : [];
  const todo =
    ofRoom[0] ??
    asks.findLast(({ conversationId, widget }) => conversationId === chatId && widget && isImportantAsk(widget));
  return todo ? <LazyBand key={todo.id} chatId={chatId} todo={todo} inRoom={inRoom} more={ofRoom.length - 1} /> : null;
}
