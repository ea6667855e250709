import { expect, test } from 'vitest';
import { ownInChatPatch } from '../../../../common/chats/own-in-chat.ts';
import { companyRoomId, humanId } from '../../../../common/ids.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message, MessageMeta, StatusType } from '../../../../common/records/message.ts';
import type { SyncUnitWire } from '../../../../common/records/sync-unit.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { closedStatuses, openStatuses } from '../../../../common/tasks/task-state.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { dayMs, hourMs } from '../../../../common/time/durations.ts';
import { appendLine } from '../../../../runtime/org/chats/lines/send-line.ts';
import type { RecordKind } from '../../../../runtime/sync/kinds/sync-kind.ts';
import { syncKinds } from '../../../../runtime/sync/kinds/sync-kinds.ts';
import { CompanyGates } from '../../../../runtime/sync/members/company-gates.ts';
import { SyncRecords } from '../../../../runtime/sync/records/sync-records.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { sampleLine } from '../../../../tests/support/sample-line.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { type TestCompany, testCompany } from '../../../../tests/support/test-company.ts';
import { mergeTasks } from '../tasks/task-records.ts';
import { answerCalls } from './answer-calls.ts';
import { HistoryPages } from './history-pages.ts';
import { LocalChatStore } from './local-chat-store.ts';

const status = (type: StatusType, details = {}) => ({ status: { type, text: '', details } });
const metas: MessageMeta[] = [
  {},
  {},
  { call: { id: 'call1' } },
  { call: { id: 'call1', lines: [] } },
  status('note', { callId: 'call1' }),
  status('task_done'),
  status('task_done', { verification: 'reported_by_human' }),
];

/** Chats, tasks and lines of every kind, as any week may bring them. */
async function playWeek({ services, ben, ida, theo, ann, chat }: TestCompany, random: (below: number) => number) {
  const { chats, tasks, clock, bus, kv } = services;
  const one = <Choice>(...of: Choice[]): Choice => of[random(of.length)] as Choice;
  const rooms = Array.from({ length: 8 }, () => {
    clock.advance(random(hourMs));
    const settings = one({}, {}, { hiddenFromList: true }, { room: true });
    const more = { humans: random(5) > 0, people: one([], [ann]), settings };
    return chat([theo, ...one([], [ben], [ben, ida])], { title: one('', 'Launch'), ...more });
  });
  rooms.push(companyRoomId, (await callMethod(services, 'chats.direct', { memberId: ida })).id);
  const work = Array.from({ length: 14 }, (_, n) => {
    clock.advance(random(hourMs));
    const task: Partial<Task> = {
      kind: one('quest', 'todo'),
      status: one('open', 'waiting', 'done', 'dropped'),
      conversationId: one(undefined, ...rooms),
      createdBy: one(humanId, ben),
      assignedBy: one(undefined, humanId, ida),
      ledger: { givers: one([], [humanId], [ben]) },
      createdAt: clock.now(),
      updatedAt: clock.now(),
    };
    const id = `${clock.now()}-${n}`;
    tasks.repo.insert(
      sampleTask(id, { ...task, ...one({}, { assigneeId: ben }, { assigneeId: ann, assigneeKind: 'human' }) }),
    );
    if (random(3) === 0) rooms.push(chat([ben], { id, title: '' }));
    return id;
  });
  for (let n = 0; n < 150; n++) {
    clock.advance(1 + random(hourMs / 4));
    const authorId = one(humanId, ben, ida, ann, 'system');
    const line = sampleLine(0, {
      id: `msg_${clock.now()}`,
      conversationId: one(...rooms),
      authorId,
      authorKind: authorId === 'system' ? 'system' : [humanId, ann].includes(authorId) ? 'human' : 'agent',
      kind: one('text', 'status'),
      priority: one('normal', 'normal', 'important'),
      state: one('final', 'final', 'streaming'),
      silent: random(3) === 0,
      meta: one(...metas),
      taskId: one(undefined, ...work),
      createdAt: clock.now(),
    }) as Message;
    appendLine(services, line);
    bus.emit('message.updated', line);
    if (random(12) === 0) chats.markRead(line.conversationId, humanId, line.seq);
  }
  for (const id of rooms.slice(0, 8)) {
    if (random(3) === 0) chats.setMembers(id, { remove: [theo, ...one([], [humanId])] }, humanId);
    if (random(6) === 0) chats.archive(id);
    if (random(3) === 0) chats.update(id, { settings: ownInChatPatch(ann, { notifications: 'off' }) }, humanId);
    // As if this were the PC of a member, whose company it came from.
    if (random(6) === 0) kv.set('sync.origin', `conversations/${id}`, 'office', clock.now());
  }
  kv.set('sync.origin', `tasks/${work[0]}`, 'office', clock.now());
}

const kinds = ['people', 'agents', 'conversations', 'tasks', 'messages', 'reads'];

/** What a PC sends a phone that has nothing yet. */
function sentToPhone({ services }: TestCompany): SyncUnitWire[] {
  services.sync.records = new SyncRecords(services, syncKinds(services));
  services.pcs.store.upsert(testDevice('Phone', { kind: 'phone', user: 1 }));
  const phone = { id: 'Phone', device: services.numbers.deviceByRef('Phone')?.n ?? 0, user: 1 };
  const gates = new CompanyGates(services);
  const records = syncKinds(services).filter(({ name }) => kinds.includes(name)) as RecordKind[];
  return records.flatMap((kind) =>
    [...kind.keys()].flatMap((id) => {
      const s = kind.read(id);
      return (s && gates.outgoing({ k: kind.name, id, v: '1.1.5', at: 1, s }, phone)) || [];
    }),
  );
}

/** Each device numbers lines for itself. What was said before `since` a phone has let go of, and knows only about when it was. */
function asListed({ members, lastSeq: _, last, lastMessageAt = 0, ...chat }: ChatSummary, since: number) {
  return {
    ...chat,
    last: last && last.createdAt >= since ? last.id : undefined,
    lastMessageAt: lastMessageAt && Math.max(lastMessageAt, since),
    members: members.map(({ readSeq: __, ...member }) => member),
  };
}

/** As the page keeps them: the to-dos of a quest are records of their own. */
function asTasks(views: readonly TaskView[]) {
  const tasks = [...mergeTasks(new Map(), views).values()].map(({ conversationTitle: _, ...task }) => task);
  return tasks.sort((a, b) => compareText(a.id, b.id));
}

const inOrder = (records: readonly { id: string }[]) => records.map(({ id }) => id);
type Listing = 'agents.list' | 'people.list' | 'todos.list' | 'tasks.list';

test.each([1, 2, 3, 4, 5])('a phone that is cut off lists the company as its PC does: %i', async (seed) => {
  const company = await testCompany();
  const { services } = company;
  const { chats, clock } = services;
  const random = randomNumbers(seed);
  await playWeek(company, random);
  for (const { id, lastSeq } of chats.list({ includeHidden: true, threads: true }))
    chats.markRead(id, humanId, lastSeq);
  // A phone reckons by its own clock.
  clock.advance(Date.now() - clock.now() - 5 * dayMs);
  const since = clock.now();
  await playWeek(company, random);

  const store = new LocalChatStore({ running: new Set(), countsUnread: () => true });
  store.apply(JSON.parse(JSON.stringify(sentToPhone(company))));
  const [there, here] = [chats.list({ includeHidden: true, threads: true }), store.chats].map((list) =>
    Object.fromEntries(list.map((chat) => [chat.id, asListed(chat, since)])),
  );
  expect(here).toEqual(there);

  const pages = new HistoryPages(store, () => false);
  const answer = answerCalls({ store, pages, isOnline: () => false, chatChanged: () => {} });
  /** What the page asks for as it opens. */
  const listings: [method: Listing, params: object, shown: typeof inOrder | typeof asTasks][] = [
    ['agents.list', { includeArchived: true }, inOrder],
    ['people.list', {}, inOrder],
    ['todos.list', { limit: 200 }, asTasks],
    ['tasks.list', { status: openStatuses, newest: true, limit: 1000 }, asTasks],
    ['tasks.list', { status: closedStatuses, completedSince: since, includeSteps: true, limit: 500 }, asTasks],
  ];
  const both = (method: Listing, params: object) =>
    Promise.all([answer(method, params, () => expect.unreachable()), callMethod(services, method, params)]);
  for (const { id: conversationId } of store.chats) {
    const asked = { conversationId, limit: 200 };
    const told = await callMethod(services, 'messages.list', asked);
    const held = await pages.read(asked, () => expect.unreachable());
    expect(inOrder(held)).toEqual(inOrder(told.filter(({ createdAt }) => createdAt >= since)));
  }
  for (const [method, params, shown] of listings) {
    const [held, told] = await both(method, params);
    expect(shown(held as never), method).toEqual(shown(told as never));
  }
});
