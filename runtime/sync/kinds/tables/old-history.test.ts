import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { SyncPeer } from '../../sync-peer.ts';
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
  // On a busy machine it all comes in several slices, each of which is told.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  await carry(home, laptop, { only: 'messages', first: true });
  clock.mockRestore();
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

test('a new PC has the same unread lines, and leaves them unread elsewhere', async () => {
  const { home, laptop, carry } = await twoOpenPcs();
  const { id: agentId } = home.agents.create({ name: 'Mara', createdBy: humanId });
  const ann = home.people.save({ name: 'Ann' }).id;
  const chatWith = (...bodies: string[]) => {
    const { id } = home.chats.create({ agentIds: [agentId], people: [ann], createdBy: humanId });
    for (const body of bodies) {
      home.chats.send({ conversationId: id, authorId: agentId, body });
      home.clock.advance(1);
    }
    return id;
  };
  const chats = [chatWith('never', 'read'), chatWith('read', 'one', 'two'), chatWith('all', 'read')] as const;
  const seqOf = (chatId: string, body: string) => home.chats.messages(chatId).find((line) => line.body === body)?.seq;
  for (const person of [humanId, ann])
    for (const id of chats.slice(1)) home.chats.markRead(id, person, Number(seqOf(id, 'read')));
  const unread = (pc: typeof home) =>
    chats.map((id) => [
      pc.chats.summary(id).unread,
      pc.chats.messages(id).length - Number(pc.chats.conversationStore.readMarks(id).get(ann)),
    ]);
  const before = unread(home);
  expect(before).toEqual([
    [2, 2],
    [2, 2],
    [0, 0],
  ]);

  for (const only of ['people', 'conversations', 'reads', 'messages', 'agents'])
    await carry(home, laptop, { only, first: true });
  expect(unread(laptop)).toEqual(before);
  for (const pc of [home, laptop]) await pc.sync.records.stampRecords();
  expect(await carry(laptop, home, { only: 'reads' })).toEqual([]);
  expect(unread(home)).toEqual(before);
});

test('what came late from a PC that was apart is left unread on a new PC, too, and nowhere read by that', async () => {
  const { home, laptop, carry } = await twoOpenPcs();
  const { id: agentId } = home.agents.create({ name: 'Mara', createdBy: humanId });
  const { id } = home.chats.create({ agentIds: [agentId], createdBy: humanId });
  const say = (body: string) => home.chats.send({ conversationId: id, authorId: agentId, body }).seq;
  home.clock.advance(10);
  home.chats.markRead(id, humanId, say('read'));
  home.clock.advance(-5);
  say('late');
  home.clock.advance(10);
  for (const only of ['conversations', 'reads', 'messages']) await carry(home, laptop, { only, first: true });
  for (const pc of [home, laptop]) await pc.sync.records.stampRecords();
  await carry(laptop, home, { only: 'reads' });
  for (const { chats } of [home, laptop]) expect(chats.summary(id).unread).toBe(1);

  // An older version of the app says only where the mark stands.
  const said = await home.sync.records.unitOf('reads', id);
  const old = { reads: ((said?.s?.reads ?? []) as unknown[][]).map((mark) => mark.slice(0, 3)) };
  const sender = laptop.sync.records.peer(String(home.pcs.self()?.id)) as SyncPeer;
  const unit = { k: 'reads', id, v: home.numbers.next(), at: home.clock.now() + 1000, s: old };
  laptop.sync.records.seen.raise(sender.device, home.sync.records.vector());
  await laptop.sync.records.apply({ units: [unit] }, sender);
  expect(laptop.chats.summary(id).unread).toBe(1);
  expect(laptop.chats.messages(id).map(({ body }) => body)).toEqual(['late', 'read']);
});
