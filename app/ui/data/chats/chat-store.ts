import { batch, computed } from '@preact/signals';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isRefusedForGood } from '../../foundation/link/rpc-error.ts';
import { activeChatId, route } from '../../foundation/routes/router.ts';
import { dropChatLines, linesOf, putLine } from '../lines/lines-store.ts';
import { byId } from '../record-lists.ts';
import { SignalMap } from '../signal-map.ts';
import { taskRecords } from '../tasks/task-store.ts';
import { rankChat, rankChats, recentChatIds } from './recent-chats.ts';

/** A chat's last line is kept with its other lines. */
export type Chat = Omit<ChatSummary, 'last'>;

/** A view of one chat follows only that chat here. */
export const chatsById = new SignalMap<Chat>();
/** Follows every change of every chat. */
export const chatList = chatsById.list;

/** The chat the page is on: in the chat view, in a call, or as a task's room. */
export const currentChatId = computed(() => {
  const shown = route.value;
  if (shown.view !== 'tasks' || !shown.task) return activeChatId.value;
  return rootTaskId(taskRecords.get(shown.task) ?? { id: shown.task });
});

const lookups = new Map<string, Promise<Chat | undefined>>();

export function upsertChat({ last, ...chat }: ChatSummary): Chat {
  batch(() => {
    chatsById.set(chat.id, chat);
    rankChat(chat);
    if (last) putLine(last, { create: true, mayLoad: !linesOf(chat.id).some(({ id }) => id === last.id) });
  });
  return chat;
}

export function removeChat(id: string): void {
  batch(() => {
    chatsById.delete(id);
    dropChatLines(id);
    if (recentChatIds.peek().includes(id)) rankChats(chatList.peek());
  });
}

export function replaceChats(summaries: readonly (Chat & { last?: unknown })[]): void {
  const chats = keepOpenChat(summaries.map(({ last: _, ...chat }) => chat));
  const fresh = byId(chats);
  batch(() => {
    for (const { id } of chatList.peek()) if (!fresh.has(id)) dropChatLines(id);
    chatsById.replace(fresh);
    rankChats(chats);
  });
}

/** Nothing for a chat that is gone, closed to the person or named wrongly. */
export async function getChat(id: string): Promise<Chat | undefined> {
  return chatsById.peek(id) ?? lookUp(id);
}

/** A fresh list may lack the chat on screen; that one stays until the runtime says that it is gone. */
function keepOpenChat(fresh: Chat[]): Chat[] {
  const open = chatsById.peek(currentChatId.peek() ?? '');
  if (!open || fresh.some(({ id }) => id === open.id)) return fresh;
  lookUp(open.id).then(
    (found) => found || removeChat(open.id),
    () => {},
  );
  return [...fresh, open];
}

function lookUp(id: string): Promise<Chat | undefined> {
  const lookup =
    lookups.get(id) ??
    rpc
      .call('chats.get', { id })
      .then(upsertChat, (error) => (isRefusedForGood(error) ? undefined : Promise.reject(error)))
      .finally(() => lookups.delete(id));
  lookups.set(id, lookup);
  return lookup;
}
