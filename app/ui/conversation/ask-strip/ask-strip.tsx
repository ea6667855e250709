import { isImportantAsk } from '../../../../common/blocks/ask-rules.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';
import { isAskedIn } from '../../tasks/task-rules.ts';
import { roomAsks } from './room-asks.ts';

const LazyBand = lazyView(async () => (await import('./ask-band.tsx')).AskBand);

/** The question that waits for the person: in a task's room one that was asked elsewhere, else only an important one. */
export function AskStrip({ chatId }: { chatId: string }) {
  const inRoom = chatsById.get(chatId)?.task === true;
  const [todo, ...others] = inRoom ? roomAsks(chatId).filter((ask) => !isAskedIn(ask, chatId)) : importantAsks(chatId);
  const more = inRoom ? others.length : 0;
  return todo ? <LazyBand key={todo.id} chatId={chatId} todo={todo} inRoom={inRoom} more={more} /> : null;
}

/** The newest first. */
function importantAsks(chatId: string): TaskRecord[] {
  return humanTodos.value
    .filter(({ messageId, status }) => messageId && status === 'open')
    .filter(({ conversationId, widget }) => conversationId === chatId && widget && isImportantAsk(widget))
    .reverse();
}
