import { isBuriedChat } from '../../../../common/chats/buried.ts';
import { showsInPreview } from '../../../../common/chats/call-lines.ts';
import { chatKind } from '../../../../common/chats/chat-kind.ts';
import { isNoticed, isTaskDoneForOwner, maxUnread } from '../../../../common/chats/line-news.ts';
import { isDeserted, memberOrder } from '../../../../common/chats/who-is-in.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { EventName, RuntimeEvents } from '../../../../common/events.ts';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { agentOrder, personOrder } from '../../../../common/org/list-orders.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { isOwnLine, type Line, lineOrder } from '../lines/line.ts';
import {
  agentOf,
  chatOf,
  lineOfRecord,
  personOf,
  type ReadMark,
  readMarkOf,
  type StoredChat,
  taskOf,
} from './records.ts';
import type { Change } from './units-store.ts';

/** The page hears these from the replica, and no more from the PC. */
export const toldHere = [
  'conversation.upserted',
  'conversation.removed',
  'message.created',
  'message.updated',
  'message.removed',
  'task.upserted',
  'task.removed',
  'agent.upserted',
  'agent.removed',
  'person.upserted',
  'person.removed',
] as const satisfies EventName[];

/** An event as the runtime would send it. */
export type Told = {
  [Name in (typeof toldHere)[number]]: { event: Name; data: RuntimeEvents[Name] };
}[(typeof toldHere)[number]];

interface Surroundings {
  /** The person's own marks are known, not only those of a colleague's company. */
  countsUnread(): boolean;
  /** The tasks that turns work on now. */
  running: ReadonlySet<string>;
}

/** The company's chats, tasks and people out of the phone's replica, in the shape in which the runtime gives them. */
export class LocalChatStore {
  readonly #agents = new Map<string, Agent>();
  readonly #people = new Map<string, Person>();
  readonly #chats = new Map<string, StoredChat>();
  readonly #tasks = new Map<string, Task>();
  readonly #lines = new Map<string, Line[]>();
  readonly #chatOfLine = new Map<string, string>();
  /** The last line of each chat that the person has read, as the PC knows it. */
  readonly #marks = new Map<string, ReadMark>();
  /** The same from this phone, until the PC's mark has caught up. Then come the earlier lines that had been left. */
  readonly #readHere = new Map<string, readonly [lineId: string, ...left: string[]]>();

  constructor(private readonly around: Surroundings) {}

  get agents(): Agent[] {
    return [...this.#agents.values()].sort(agentOrder);
  }

  get people(): Person[] {
    return [...this.#people.values()].sort(personOrder);
  }

  get chats(): ChatSummary[] {
    return this.#summaries(this.#chats.keys());
  }

  get tasks(): TaskView[] {
    return [...this.#tasks.values()].map((task) => this.#view(task));
  }

  /** What was read here and may not have reached the PC. */
  get readHere(): [chatId: string, lineId: string][] {
    return [...this.#readHere].flatMap(([chatId, lineIds]) =>
      lineIds.map((lineId): [string, string] => [chatId, lineId]),
    );
  }

  chat(id: string): ChatSummary | undefined {
    return this.#summaries([id])[0];
  }

  /** In their order. */
  linesOf(chatId: string): readonly Line[] {
    return this.#lines.get(chatId) ?? [];
  }

  /** Gives the earlier lines that had been left: the PC may have them behind that one. */
  markRead(chatId: string, lineId: string): string[] {
    const lines = this.linesOf(chatId);
    const shown = lines.slice(0, placeOfRead(lines, { id: lineId })).map(({ id }) => id);
    const left = shown.filter((id) => this.#marks.get(chatId)?.left?.includes(id));
    this.#readHere.set(chatId, [lineId, ...left]);
    return left;
  }

  /** One that the PC has stored a moment ago: its row comes later. */
  addSent(line: Line): void {
    if (!this.#chatOfLine.has(line.id)) this.#addLine(line);
  }

  /** Gives the events by which the runtime would have told the page of the same changes. */
  apply(changes: readonly Change[]): Told[] {
    const touched = new Set<string>();
    const touchedLines = new Set<string>();
    const told = changes.flatMap((change) => this.#apply(change, touched, touchedLines));
    for (const chatId of touchedLines) this.#lines.get(chatId)?.sort(lineOrder);
    return [...told, ...this.told(new Set([...touched, ...touchedLines]))];
  }

  /** These chats as they are now. */
  told(ids: Iterable<string> = this.#chats.keys()): Told[] {
    return this.#summaries(ids).map((data) => ({ event: 'conversation.upserted', data }));
  }

  toldOfTasks(ids: readonly string[]): Told[] {
    const tasks = ids.flatMap((id) => this.#tasks.get(id) ?? []);
    return tasks.map((task) => ({ event: 'task.upserted', data: this.#view(task) }));
  }

  #apply({ k, id, s }: Change, touched: Set<string>, touchedLines: Set<string>): Told[] {
    switch (k) {
      case 'conversations':
        touched.add(id);
        return this.#putChat(id, s);
      case 'messages':
        return this.#putLine(id, s, touchedLines);
      case 'tasks':
        return this.#putTask(id, s, touched);
      case 'reads':
        touched.add(id);
        this.#putMark(id, readMarkOf(s));
        return [];
      case 'agents': {
        const agent = s && agentOf(id, s);
        if (agent) this.#agents.set(id, agent);
        else if (!this.#agents.delete(id)) return [];
        return [agent ? { event: 'agent.upserted', data: agent } : { event: 'agent.removed', data: { id } }];
      }
      case 'people': {
        const person = s && personOf(id, s);
        if (person) this.#people.set(id, person);
        else if (!this.#people.delete(id)) return [];
        return [person ? { event: 'person.upserted', data: person } : { event: 'person.removed', data: { id } }];
      }
      default:
        return [];
    }
  }

  #putChat(id: string, row: JsonObject | null): Told[] {
    const chat = row && chatOf(id, row);
    if (chat && !isBuriedChat(chat.settings)) {
      this.#chats.set(id, chat);
      return [];
    }
    this.#readHere.delete(id);
    return this.#chats.delete(id) ? [{ event: 'conversation.removed', data: { id } }] : [];
  }

  #putLine(id: string, row: JsonObject | null, touchedLines: Set<string>): Told[] {
    const line = row && lineOfRecord(id, row);
    const chatId = this.#chatOfLine.get(id);
    if (chatId !== undefined) {
      this.#lines.set(
        chatId,
        this.linesOf(chatId).filter((other) => other.id !== id),
      );
      this.#chatOfLine.delete(id);
      touchedLines.add(chatId);
    }
    if (!line) return chatId === undefined ? [] : [{ event: 'message.removed', data: { id, conversationId: chatId } }];
    this.#addLine(line);
    touchedLines.add(line.conversationId);
    return [{ event: chatId === undefined ? 'message.created' : 'message.updated', data: line as Message }];
  }

  #addLine(line: Line): void {
    const lines = this.#lines.get(line.conversationId) ?? [];
    lines.push(line);
    this.#lines.set(line.conversationId, lines);
    this.#chatOfLine.set(line.id, line.conversationId);
  }

  #putTask(id: string, row: JsonObject | null, touched: Set<string>): Told[] {
    const task = row && taskOf(id, row);
    const old = this.#tasks.get(id);
    for (const chatId of [old?.conversationId, task?.conversationId, id]) if (chatId) touched.add(chatId);
    if (!task) return this.#tasks.delete(id) ? [{ event: 'task.removed', data: { id } }] : [];
    this.#tasks.set(id, task);
    const upserted: Told = { event: 'task.upserted', data: this.#view(task) };
    // Each PC counts revisions for itself, and the page would take a lower one for late.
    return old && old.rev > task.rev ? [{ event: 'task.removed', data: { id } }, upserted] : [upserted];
  }

  #putMark(chatId: string, mark: ReadMark | undefined): void {
    if (mark) this.#marks.set(chatId, mark);
    else this.#marks.delete(chatId);
  }

  #view(task: Task): TaskView {
    const conversationTitle = this.#chats.get(task.conversationId ?? '')?.title ?? '';
    const running = this.around.running.has(task.id);
    return { ...task, steps: [], progress: { done: 0, total: 0 }, conversationTitle, running };
  }

  #summaries(ids: Iterable<string>): ChatSummary[] {
    const openTasks = new Map<string, number>();
    for (const task of this.#tasks.values()) {
      const { conversationId = '', parentId } = task;
      if (!parentId && isOpenTask(task)) openTasks.set(conversationId, (openTasks.get(conversationId) ?? 0) + 1);
    }
    const countsUnread = this.around.countsUnread();
    return [...ids].flatMap((id) => {
      const chat = this.#chats.get(id);
      if (!chat) return [];
      const facts = { lines: this.linesOf(id), read: this.#readMark(chat), countsUnread };
      const taskOf = (taskId: string) => this.#tasks.get(taskId);
      return summarizeChat(chat, { ...facts, openTasks: openTasks.get(id) ?? 0, taskOf });
    });
  }

  #readMark({ id, read }: StoredChat): ReadMark | undefined {
    const mark = this.#marks.get(id) ?? read;
    const [here, ...seen] = this.#readHere.get(id) ?? [];
    if (!here) return mark;
    const lines = this.linesOf(id);
    const left = mark?.left?.filter((lineId) => !seen.includes(lineId));
    if (placeOfRead(lines, { id: here }) > placeOfRead(lines, mark)) return { id: here, left };
    if (mark?.left?.length !== left?.length) return mark && { ...mark, left };
    this.#readHere.delete(id);
    return mark;
  }
}

interface ChatFacts {
  /** In their order. */
  lines: readonly Line[];
  /** The last line that the person has read. */
  read?: ReadMark;
  /** Lines after it count as unread. */
  countsUnread: boolean;
  openTasks: number;
  taskOf(id: string): Task | undefined;
}

/** The chat as the runtime would list it, where each rule that is not the database's own comes from `common/`. */
function summarizeChat({ read: _, isTaskRoom, ...chat }: StoredChat, facts: ChatFacts): ChatSummary {
  const { lines, read, countsUnread, openTasks, taskOf } = facts;
  const place = placeOfRead(lines, read);
  const isLeft = ({ id }: Line) => read?.left?.includes(id) === true;
  const firstLeft = read?.left?.length ? lines.slice(0, place).findIndex(isLeft) : -1;
  const readSeq = lines[firstLeft < 0 ? place : firstLeft - 1]?.seq ?? 0;
  const members = chat.members
    .filter(({ leftAt }) => leftAt === undefined)
    .map((member) => (member.memberId === humanId ? { ...member, readSeq } : member))
    .sort(memberOrder);
  const isCounted = countsUnread && members.some(({ memberId }) => memberId === humanId);
  const counts = isCounted && (chat.settings.room || chatKind({ ...chat, members }) === 'main');
  const isNews = (line: Line) =>
    !isOwnLine(line) && (isNoticed(line) || isTaskDoneForOwner(line, taskOf(line.taskId ?? '')));
  const unread = counts
    ? lines.filter((line, at) => (at > place || isLeft(line)) && isNews(line)).slice(-maxUnread)
    : [];
  // A phone lets go of old lines.
  const spoken = [chat.lastMessageAt, read?.at, lines.findLast(({ silent }) => !silent)?.createdAt];
  return dropUndefined<ChatSummary>({
    ...chat,
    lastSeq: lines.at(-1)?.seq ?? 0,
    lastMessageAt: Math.max(...spoken.map((at = 0) => at)) || undefined,
    members,
    unread: unread.length,
    importantUnread: unread.filter(({ priority }) => priority === 'important').length || undefined,
    openTasks,
    last: lines.findLast(showsInPreview) as Message | undefined,
    task: isTaskRoom || taskOf(chat.id) !== undefined || undefined,
    deserted: isDeserted(chat.members) || undefined,
  });
}

/** Where the last line that was read stands. In place of one that is gone counts the one before it: ids sort by time. */
function placeOfRead(lines: readonly Line[], { id, at }: ReadMark = { id: '' }): number {
  const place = lines.findLastIndex((line) => line.id === id);
  if (place >= 0) return place;
  return lines.findLastIndex((line) => (at === undefined ? line.id < id : line.createdAt <= at));
}
