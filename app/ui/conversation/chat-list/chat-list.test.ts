import { expect, test } from 'vitest';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { isRecentChat, sortChats } from './chat-groups.ts';
import { buildChatTree } from './chat-tree.ts';

const managers = { boss: undefined, lead: 'boss', worker: 'lead', ping: 'pong', pong: 'ping' };
const agents = new Map(Object.entries(managers).map(([id, managerId]) => [id, { managerId }]));

const chat = (id: string, fields: Partial<ChatSummary> = {}) =>
  ({ id, settings: {}, members: [], pinned: false, unread: 0, openTasks: 0, createdAt: 0, ...fields }) as ChatSummary;
const direct = (id: string, fields: Partial<ChatSummary> = {}) =>
  chat(id, { settings: { direct: true, directPair: ['human', id] }, ...fields });
const under = (id: string, parentId: string) => chat(id, { settings: { parentId } });

test.each([
  ['under the highest manager', [direct('worker'), direct('lead'), direct('boss')], ['boss worker lead']],
  ['past a manager without a chat', [direct('worker'), direct('boss')], ['boss worker']],
  ['lifted with its parent', [under('a', 'lead'), direct('lead'), direct('boss')], ['boss a lead']],
  ['never three deep', [under('a', 'b'), under('b', 'c'), chat('c')], ['a', 'c b']],
  [
    'no chat lost in a circle',
    [direct('ping'), direct('pong'), under('a', 'a'), under('b', 'gone')],
    ['ping', 'pong', 'a', 'b'],
  ],
])('the tree: %s', (_, chats, rows) => {
  const nodes = buildChatTree(chats, agents);
  expect(nodes.map(({ chat, children }) => [chat, ...children].map(({ id }) => id).join(' '))).toEqual(rows);
});

test('pinned chats come first and empty one-to-one chats last', () => {
  const chats = [
    direct('boss', { createdAt: 9 }),
    chat('b'),
    chat('a'),
    chat('new', { lastMessageAt: 5 }),
    chat('pin', { pinned: true }),
  ];
  expect(sortChats(chats, ({ id }) => id).map(({ id }) => id)).toEqual(['pin', 'new', 'a', 'b', 'boss']);
});

test.each([
  [chat('six days quiet', { lastMessageAt: dayMs }), true],
  [chat('a week quiet', { lastMessageAt: 0 }), false],
  [chat('a week quiet, unread', { lastMessageAt: 0, unread: 1 }), true],
  [direct('hired today by another agent', { createdAt: 7 * dayMs }), true],
  [direct('hired a week ago, never written to'), false],
])('$id is recent or not', (shown, recent) => {
  expect(isRecentChat(shown, 7 * dayMs, false)).toBe(recent);
});
