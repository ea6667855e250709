import { computed, signal } from '@preact/signals';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { route } from '../../foundation/routes/router.ts';
import { findLine, putLine } from '../lines/lines-store.ts';
import { byId, removeFromList, upsertInList } from '../record-lists.ts';
import { taskRoomKey, tasksById } from '../tasks/task-store.ts';

/** A chat's last line is kept with its other lines. */
export type Chat = Omit<ChatSummary, 'last'>;

export const chatList = signal<Chat[]>([]);
export const chatsById = computed(() => byId(chatList.value));

/** The chat the page is on: in the chat view, in a call, or as a task's room. */
export const currentChatId = computed(() => {
  const shown = route.value;
  if (shown.view === 'chat') return shown.id;
  if (shown.view === 'calls') return shown.chat ?? null;
  if (shown.view !== 'tasks' || !shown.task) return null;
  return taskRoomKey(tasksById.value.get(shown.task) ?? { id: shown.task });
});

const lookups = new Map<string, Promise<Chat | undefined>>();

export function upsertChat({ last, ...chat }: ChatSummary): Chat {
  upsertInList(chatList, chat);
  if (last) putLine(last, { create: true, mayLoad: !findLine(chat.id, last.id) });
  return chat;
}

/** Nothing for a chat that is gone, closed to the person or named wrongly. */
export async function getChat(id: string): Promise<Chat | undefined> {
  return chatsById.peek().get(id) ?? lookUp(id);
}

/** A fresh list may lack the chat on screen; that one stays until the runtime says that it is gone. */
export function keepOpenChat(fresh: Chat[]): Chat[] {
  const open = chatsById.peek().get(currentChatId.peek() ?? '');
  if (!open || fresh.some(({ id }) => id === open.id)) return fresh;
  lookUp(open.id).then(
    (found) => found || removeFromList(chatList, open.id),
    () => {},
  );
  return [...fresh, open];
}

function lookUp(id: string): Promise<Chat | undefined> {
  const lookup =
    lookups.get(id) ??
    rpc
      .call('chats.get', { id })
      .then(upsertChat, (error) =>
        failedWith(error, 'not_found', 'forbidden', 'bad_request') ? undefined : Promise.reject(error),
      )
      .finally(() => lookups.delete(id));
  lookups.set(id, lookup);
  return lookup;
}
