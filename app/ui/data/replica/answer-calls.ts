import { phoneWindowMs } from '../../../../common/devices/phone-copy.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Method, ParamsOf, Result, Sent } from '../../../../common/methods/methods.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { ChatSummary, Conversation, Member } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Task } from '../../../../common/records/task.ts';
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

/** Whose answers the replica could give, or would number otherwise: lines, chats and members, and lists of its other records. */
type OfReplica = {
  [Name in Method]: Item<Result<Name>> extends Message | Conversation | Member
    ? Name
    : Result<Name> extends readonly (Agent | Person | Task)[]
      ? Name
      : never;
}[Method];
type Item<Answer> = Answer extends readonly (infer One)[] ? One : Answer;

/** Nothing leaves a call to the PC. */
type Answering<Name extends Method> = (
  params: ParamsOf<Name>,
  ask: (params?: Sent<Name>) => Promise<Result<Name>>,
) => Promise<Result<Name>> | undefined;

/**
 * The PC alone answers, and without a link the page says that there is none. Nobody may read lines' numbers in such an
 * answer: they are the PC's.
 */
const fromPc = () => undefined;

/** Answers what the replica knows. The lines and chats in other answers get its numbers. */
export function answerCalls({ store, pages, isOnline, chatChanged }: Replica): StandIn {
  const renumbered = (_: unknown, ask: () => Promise<ChatSummary>) =>
    ask().then((chat) => store.chat(chat.id) ?? inReplicaNumbers(chat));

  const answers: { [Name in OfReplica | 'chats.markRead']: Answering<Name> } = {
    'chats.list': () => Promise.resolve(store.chats),
    'agents.list': () => Promise.resolve(store.agents),
    'people.list': () => Promise.resolve(store.people),
    'todos.list': (params) => Promise.resolve(store.tasks.filter(isHumanTodo).slice(params.skip)),
    'tasks.list': (params) => listTasks(store, params),
    'tasks.answerCard': fromPc,
    'tasks.laterCard': fromPc,
    'messages.list': (params, ask) => pages.read(params, ask),
    'chats.get': renumbered,
    'chats.direct': renumbered,
    'chats.thread': renumbered,
    'chats.create': fromPc,
    'chats.update': fromPc,
    'chats.members': fromPc,
    async 'messages.send'(_, ask) {
      const line = replicaSeq(await ask());
      store.addSent(line);
      chatChanged(line.conversationId);
      return line;
    },
    'messages.edit': (_, ask) => ask().then(replicaSeq),
    'chats.markRead'({ id, seq, messageId }, ask) {
      if (messageId !== undefined) return undefined;
      const read = store.linesOf(id).findLast((line) => line.seq <= Number(seq) && line.state !== 'streaming')?.id;
      const upTo = pages.lineAt(id, Number(seq)) ?? read;
      const left = read ? store.markRead(id, read) : [];
      if (read) chatChanged(id);
      // What is read without a link is told to the PC when there is one. A failure takes nothing back: the chat on screen
      // would be unread again, and marked again, without end.
      if (!upTo || !isOnline()) return Promise.resolve({ ok: true });
      return Promise.all([upTo, ...left].map((lineId) => ask({ id, messageId: lineId }))).then(() => ({ ok: true }));
    },
  };
  return (method, params, ask) => (answers as Partial<Record<Method, Answer>>)[method]?.(params ?? {}, ask);
}

type Answer = (params: unknown, ask: (params?: unknown) => Promise<unknown>) => Promise<unknown> | undefined;

/** The page's own lists of open and of lately finished tasks: no search, and nothing from before the replica begins. */
function listTasks(store: LocalChatStore, params: ParamsOf<'tasks.list'>) {
  const { status, newest, olderThan, completedSince, includeSteps, skip } = params;
  const isHeld = newest === true || Number(completedSince) > Date.now() - phoneWindowMs;
  if (!isHeld || !Array.isArray(status)) return undefined;
  const since = completedSince ?? 0;
  const { tasks } = store;
  const asked = tasks.filter((task) => status.includes(task.status) && finishedAt(task) >= since);
  const listed = new Set(asked.flatMap(({ id, parentId }) => (includeSteps || !parentId ? id : [])));
  // With a quest come its to-dos, whatever their status.
  const given = tasks.filter(({ id, parentId = '' }) => listed.has(id) || listed.has(parentId));
  // All that it has are given at once.
  return Promise.resolve(olderThan ? [] : given.slice(skip));
}

/** For a chat that the replica does not have yet. */
function inReplicaNumbers(chat: ChatSummary): ChatSummary {
  const last = chat.last && replicaSeq(chat.last);
  const lastSeq = last?.seq ?? 0;
  const readSeq = chat.unread > 0 ? 0 : lastSeq;
  const members = chat.members.map((member) => (member.memberId === humanId ? { ...member, readSeq } : member));
  return { ...chat, lastSeq, members, ...(last && { last }) };
}
