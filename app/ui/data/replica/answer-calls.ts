import { phoneWindowMs } from '../../../../common/devices/phone-copy.ts';
import { humanId } from '../../../../common/ids.ts';
import { asNumber, asObject } from '../../../../common/json.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import { isHumanTodo } from '../../../../common/tasks/attention.ts';
import type { StandIn } from '../../foundation/link/rpc-client.ts';
import { finishedAt } from '../tasks/task-records.ts';
import type { HistoryPages } from './history-pages.ts';
import type { LocalChatStore } from './local-chat-store.ts';
import { replicaSeq } from './records.ts';

interface Replica {
  store: LocalChatStore;
  pages: HistoryPages;
  isOnline(): boolean;
  /** A chat's unread lines may have changed. */
  chatChanged(id: string): void;
}

/** Answers what the replica knows. The lines and chats in other answers get its numbers. */
export function answerCalls({ store, pages, isOnline, chatChanged }: Replica): StandIn {
  async function markRead({ id, seq }: ParamsOf<'chats.markRead'>, ask: (params: unknown) => Promise<unknown>) {
    const read = store.linesOf(id).findLast((line) => line.seq <= Number(seq))?.id;
    const messageId = pages.lineAt(id, Number(seq)) ?? read;
    if (read) {
      store.markRead(id, read);
      chatChanged(id);
    }
    // What is read without a link is told to the PC when there is one. A failure takes nothing back: the chat on screen
    // would be unread again, and marked again, without end.
    return messageId && isOnline() ? ask({ id, messageId }) : { ok: true };
  }

  const numbered = (chat: ChatSummary) => store.chat(chat.id) ?? inReplicaNumbers(chat);
  return (method, params, ask) => {
    switch (method) {
      case 'chats.list':
        return Promise.resolve(store.chats);
      case 'agents.list':
        return Promise.resolve(store.agents);
      case 'people.list':
        return Promise.resolve(store.people);
      case 'todos.list':
        return Promise.resolve(store.tasks.filter(isHumanTodo).slice(asNumber(asObject(params).skip)));
      case 'tasks.list':
        return listTasks(store, asObject(params));
      case 'messages.list':
        return pages.read(params as Parameters<HistoryPages['read']>[0], (asked) => ask(asked) as Promise<Message[]>);
      case 'chats.markRead':
        return 'messageId' in asObject(params) ? undefined : markRead(params as ParamsOf<'chats.markRead'>, ask);
      case 'chats.get':
      case 'chats.direct':
      case 'chats.thread':
        return ask().then((chat) => numbered(chat as ChatSummary));
      case 'messages.send':
        return ask().then((answer) => {
          const line = replicaSeq(answer as Message);
          store.addSent(line);
          chatChanged(line.conversationId);
          return line;
        });
      case 'messages.edit':
        return ask().then((line) => replicaSeq(line as Message));
      default:
        return undefined;
    }
  };
}

/** The page's own lists of open and of lately finished tasks: no search, and nothing from before the replica begins. */
function listTasks(store: LocalChatStore, params: Record<string, unknown>) {
  const { status, newest, olderThan, completedSince, includeSteps, skip } = params;
  const isHeld = newest === true || Number(completedSince) > Date.now() - phoneWindowMs;
  if (!isHeld || !Array.isArray(status)) return undefined;
  const since = asNumber(completedSince) ?? 0;
  const { tasks } = store;
  const asked = tasks.filter((task) => status.includes(task.status) && finishedAt(task) >= since);
  const listed = new Set(asked.flatMap(({ id, parentId }) => (includeSteps || !parentId ? id : [])));
  // With a quest come its to-dos, whatever their status.
  const given = tasks.filter(({ id, parentId = '' }) => listed.has(id) || listed.has(parentId));
  // All that it has are given at once.
  return Promise.resolve(olderThan ? [] : given.slice(asNumber(skip)));
}

/** For a chat that the replica does not have yet. */
function inReplicaNumbers(chat: ChatSummary): ChatSummary {
  const last = chat.last && replicaSeq(chat.last);
  const lastSeq = last?.seq ?? 0;
  const readSeq = chat.unread > 0 ? 0 : lastSeq;
  const members = chat.members.map((member) => (member.memberId === humanId ? { ...member, readSeq } : member));
  return { ...chat, lastSeq, members, ...(last && { last }) };
}
