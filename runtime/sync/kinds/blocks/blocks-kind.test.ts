import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { blockStateNamespace } from '../../../org/chats/stores/chat-dependents.ts';
import { twoPcs } from '../two-pcs.test-support.ts';

test('what a mini-app in a line has stored is there on the other PC, and goes with the line', async () => {
  const { home, laptop, meet } = await twoPcs();
  const states = () => [home, laptop].map(({ kv }) => kv.list(blockStateNamespace).map(({ value }) => value));
  const { id: conversationId } = home.chats.create({ title: 'Trip', agentIds: [], createdBy: humanId });
  const { id } = home.chats.send({ conversationId, authorId: humanId, body: 'Packing list' });
  home.kv.set(blockStateNamespace, `${id}:0`, { packed: ['tent'] }, 1);
  expect(await meet()).toEqual([]);
  expect(states()).toEqual([[{ packed: ['tent'] }], [{ packed: ['tent'] }]]);

  laptop.clock.advance(1000);
  laptop.kv.set(blockStateNamespace, `${id}:0`, { packed: ['tent', 'map'] }, 2);
  await meet();
  expect(states()[0]).toEqual([{ packed: ['tent', 'map'] }]);
  home.clock.advance(2000);
  home.kv.deletePrefix(blockStateNamespace, `${id}:`);
  await meet();
  expect(states()).toEqual([[], []]);
});

test('it stays with its line when a PC with a history joins and its ids move', async () => {
  const { home, laptop, meet } = await twoPcs((...pcs) => {
    for (const { chats, kv } of pcs) {
      const { id: conversationId } = chats.create({ title: 'Trip', agentIds: [], createdBy: humanId });
      const { id } = chats.send({ conversationId, authorId: humanId, body: 'Packing list' });
      kv.set(blockStateNamespace, `${id}:0`, { of: conversationId }, 1);
    }
  });
  await meet();
  for (const { kv, chats } of [home, laptop]) {
    const states = kv.list<{ of: string }>(blockStateNamespace);
    expect(
      states.map(({ key, value }) => chats.message(key.split(':')[0] ?? '')?.conversationId === value?.of),
    ).toEqual([true, true]);
  }
});

test('what was packed on one PC after the line or its chat was deleted on the other does not come back', async () => {
  const { home, laptop, lacking, give, meet } = await twoPcs();
  const chat = () => home.chats.create({ title: 'Trip', agentIds: [], createdBy: humanId }).id;
  const [kept, removed] = [chat(), chat()];
  const lines = [kept, removed].map(
    (conversationId) => home.chats.send({ conversationId, authorId: humanId, body: 'Packing list' }).id,
  );
  const pack = ({ kv }: typeof home, thing: string) => {
    for (const id of lines) kv.set(blockStateNamespace, `${id}:0`, { packed: thing }, 1);
  };
  pack(home, 'tent');
  await meet();
  home.chats.removeMessage(lines[0]!, humanId);
  home.chats.remove(removed);
  laptop.clock.advance(5000);
  pack(laptop, 'diary');
  await give(laptop, home, await lacking(laptop, home));
  expect(await meet()).toEqual([]);
  expect([home, laptop].map(({ kv }) => kv.list(blockStateNamespace))).toEqual([[], []]);
});
