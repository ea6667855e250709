import { expect, test } from 'vitest';
import type { Chat } from './chats/chat-store.ts';
import { chatNames, deviceNames } from './namesakes.ts';

const chat = (id: string, title: string, members: string[], lastMessageAt: number) =>
  ({
    id,
    title,
    settings: {},
    lastMessageAt,
    members: members.map((memberId) => ({ memberId, kind: 'agent' })),
  }) as Chat;

test('of two chats called alike, a menu says when each was last written in; others keep their title', () => {
  const crew = ['human', 'a', 'b'];
  const names = chatNames([
    chat('one', 'Holiday', crew, Date.parse('2026-03-01T10:00Z')),
    chat('two', 'Holiday', crew, Date.parse('2026-03-05T10:00Z')),
    chat('three', 'Taxes', crew, 0),
  ]);
  expect([...names.values()]).toEqual([
    expect.stringMatching(/^Holiday · .*1 Mar/),
    expect.stringMatching(/^Holiday · .*5 Mar/),
    'Taxes',
  ]);
});

test('two PCs called alike are told apart by whose they are', () => {
  const pc = (id: string, userName: string) => ({ id, name: 'laptop', userName });
  expect([...deviceNames([pc('a', 'Dana'), pc('b', 'Ann')]).values()]).toEqual(['laptop · Dana', 'laptop · Ann']);
});
