import { expect, test } from 'vitest';
import type { ChatSummary } from '../records/conversation.ts';
import { dayMs } from '../time/durations.ts';
import { isRecentChat, sortChats } from './chat-list-rules.ts';

const chat = (id: string, fields: Partial<ChatSummary> = {}) =>
  ({ id, settings: {}, members: [], pinned: false, unread: 0, openTasks: 0, createdAt: 0, ...fields }) as ChatSummary;
const direct = (id: string, fields: Partial<ChatSummary> = {}) => chat(id, { settings: { direct: true }, ...fields });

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
