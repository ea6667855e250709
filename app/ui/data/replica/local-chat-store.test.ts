import { expect, test } from 'vitest';
import { LocalChatStore } from './local-chat-store.ts';

const chat = (changes = {}) => {
  const members = [
    { member_id: 'ada', kind: 'agent', role: 'member', joined_at: 1 },
    { member_id: 'human', kind: 'human', role: 'owner', joined_at: 1, read_id: 'm1' },
    { member_id: 'bob', kind: 'agent', role: 'member', joined_at: 0, left_at: 2 },
  ];
  const s = { title: 'Launch', created_by: 'human', settings: '{}', created_at: 1, updated_at: 1, members, ...changes };
  return { k: 'conversations', id: 'c', s };
};
const line = (n: number, changes = {}) => {
  const author = { author_id: 'ada', author_kind: 'agent' };
  const row = { conversation_id: 'c', ...author, kind: 'text', body: `${n}`, state: 'final', created_at: n * 10 };
  return { k: 'messages', id: `m${n}`, s: { ...row, priority: 'normal', ...changes } };
};
const task = (id: string, changes = {}) => {
  const s = { kind: 'todo', title: id, notes: '', status: 'open', assignee_kind: 'human', rev: 5 };
  return { k: 'tasks', id, s: { ...s, created_at: 1, updated_at: 1, ...changes } };
};
const read = (id: string, ...left: string[]) => {
  return { k: 'reads', id: 'c', s: { reads: [['ada', 'm9'], 7, ['human', id, null, left]] } };
};

function newStore(countsUnread = true) {
  return new LocalChatStore({ running: new Set(['t1']), countsUnread: () => countsUnread });
}

test('a chat is summed up from its rows, as the runtime would list it', () => {
  const store = newStore();
  store.apply([
    line(4, { silent: 1 }),
    line(3, { author_id: 'human', author_kind: 'human' }),
    line(2, { priority: 'important' }),
    line(1),
    line(5, { state: 'streaming' }),
    chat(),
    task('t1', { conversation_id: 'c' }),
    task('t2', { conversation_id: 'c', parent_id: 't1' }),
    task('c'),
  ]);
  const { members, last, ...summary } = store.chat('c')!;
  expect(summary).toMatchObject({ unread: 1, importantUnread: 1, openTasks: 1, task: true, lastSeq: 50 });
  expect(members.map(({ memberId, readSeq }) => [memberId, readSeq])).toEqual([
    ['human', 10],
    ['ada', 0],
  ]);
  expect(last?.id).toBe('m5');
  expect(store.tasks[0]).toMatchObject({ running: true, conversationTitle: 'Launch' });
});

test('a colleague’s phone has no marks of its own to count by', () => {
  const store = newStore(false);
  store.apply([chat(), line(2)]);
  expect(store.chat('c')?.unread).toBe(0);
});

test('what was read on the phone counts until the PC’s mark has caught up', () => {
  const store = newStore();
  const unread = () => store.chat('c')?.unread;
  store.apply([chat(), line(1), line(2), line(3), line(4)]);
  expect(unread()).toBe(3);
  store.markRead('c', 'm3');
  store.apply([read('m2')]);
  expect(unread()).toBe(1);
  store.apply([read('m4')]);
  expect([unread(), store.readHere]).toEqual([0, []]);
});

test('an earlier line that a PC brought late is unread until it was seen here, and the PC is told of it by itself', () => {
  const store = newStore();
  const unread = () => store.chat('c')?.unread;
  store.apply([chat(), line(1), line(2), line(3), read('m3', 'm2')]);
  expect([unread(), store.chat('c')?.members[0]?.readSeq]).toEqual([1, 10]);
  expect(store.markRead('c', 'm3')).toEqual(['m2']);
  expect([unread(), store.readHere.map(([, id]) => id)]).toEqual([0, ['m3', 'm2']]);
  store.apply([line(0), read('m3', 'm0', 'm2')]);
  expect(unread()).toBe(1);
  store.apply([read('m3')]);
  expect([unread(), store.readHere]).toEqual([0, []]);
});

test('a chat that was read stays so when its last line is deleted', () => {
  const store = newStore();
  store.apply([chat(), line(1), line(2), line(3), read('m3')]);
  store.apply([{ k: 'messages', id: 'm3', s: null }]);
  expect(store.chat('c')?.unread).toBe(0);
  store.apply([line(4)]);
  expect(store.chat('c')?.unread).toBe(1);
});

test('changes are told as the runtime’s events, each chat once', () => {
  const store = newStore();
  const events = (...changes: Parameters<LocalChatStore['apply']>[0]) => store.apply(changes).map(({ event }) => event);
  expect(events(chat(), line(1), line(2))).toEqual(['message.created', 'message.created', 'conversation.upserted']);
  store.addSent({ ...store.linesOf('c')[0]!, id: 'm3', createdAt: 30, seq: 30 });
  expect(events(line(3))).toEqual(['message.updated', 'conversation.upserted']);
  expect(events(line(1, { body: 'edited' }))).toEqual(['message.updated', 'conversation.upserted']);
  expect(events({ k: 'messages', id: 'm1', s: null })).toEqual(['message.removed', 'conversation.upserted']);
  expect(events(task('t'))).toEqual(['task.upserted']);
  // From another PC, which counts its own revisions.
  expect(events(task('t', { rev: 2 }))).toEqual(['task.removed', 'task.upserted']);
  expect(events(chat({ settings: '{"buried":true}' }))).toEqual(['conversation.removed']);
});

test('a damaged row is as good as none', () => {
  const store = newStore();
  store.apply([
    chat({ members: [null, 'x', {}], settings: '[' }),
    line(1, { body: 7 }),
    line(2, { attachments: '[null]' }),
  ]);
  store.apply([{ k: 'agents', id: 'a', s: {} }, { k: 'people', id: 'p', s: { name: null } }, task('t', { title: {} })]);
  expect([store.agents, store.people, store.tasks]).toEqual([[], [], []]);
  expect(store.linesOf('c')).toMatchObject([{ id: 'm2', attachments: [] }]);
  expect(store.chat('c')?.members).toEqual([]);
});
