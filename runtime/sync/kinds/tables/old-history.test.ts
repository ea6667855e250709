import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { twoOpenPcs } from './two-open-pcs.test-support.ts';

test('a new PC is told of old lines once for each chat, and line by line where a page or a file needs it', async () => {
  const { home, laptop, carry } = await twoOpenPcs();
  const chatWith = (title: string, lines: string[]) => {
    const { id } = home.chats.create({ title, agentIds: [], createdBy: humanId });
    for (const body of lines) home.chats.send({ conversationId: id, authorId: humanId, body });
    return id;
  };
  const chats = {
    old: chatWith('Old', ['red', 'green', 'blue']),
    shown: chatWith('Shown', ['one', 'two']),
    named: chatWith('Named', ['plain', `Look at ${'ab'.repeat(32)}`]),
  };
  const told: string[] = [];
  const titleOf = (chatId: string) => Object.entries(chats).find(([, id]) => id === chatId)?.[0];
  laptop.bus.isFollowed = (topic) => topic === `chat:${chats.shown}`;
  laptop.bus.on('message.created', ({ conversationId, body }) => told.push(`${titleOf(conversationId)}: ${body}`));
  const summed: unknown[] = [];
  laptop.bus.on('conversation.upserted', ({ id, lastSeq }) => titleOf(id) && summed.push([titleOf(id), lastSeq]));

  await carry(home, laptop, { only: 'conversations', first: true });
  summed.length = 0;
  await carry(home, laptop, { only: 'messages', first: true });
  await new Promise(setImmediate);

  expect(told.filter((line) => !line.startsWith('undefined')).sort()).toEqual([
    `named: Look at ${'ab'.repeat(32)}`,
    'shown: one',
    'shown: two',
  ]);
  expect(summed.sort()).toEqual([
    ['named', 2],
    ['old', 3],
    ['shown', 2],
  ]);
  expect(laptop.chats.messageStore.search('green')).toHaveLength(1);
  // What the watch for silent writes misses was told with the chat.
  laptop.db.run("DELETE FROM silent_writes WHERE source = 'messages'");
});
