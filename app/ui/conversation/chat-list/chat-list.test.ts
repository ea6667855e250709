import { expect, test } from 'vitest';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { updateDraft } from '../../data/drafts/drafts.ts';
import { buildChatTree } from './chat-tree.ts';
import { chatSections } from './listed-chats.ts';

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

test('an old chat is not folded away while a line in it is half written', () => {
  const members = [{ memberId: 'human', kind: 'human' }] as ChatSummary['members'];
  const chats = [chat('written', { members }), chat('read', { members })];
  chatsById.replace(new Map(chats.map((one) => [one.id, one])));
  updateDraft('written', { text: 'Could you' });
  const { recent, older } = chatSections(chats, Date.now());
  expect([recent, older].map((part) => part.map(({ id }) => id))).toEqual([['written'], ['read']]);
});
