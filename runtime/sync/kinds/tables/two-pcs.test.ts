import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { sharedRecords, twoPcs } from './two-pcs.test-support.ts';

test('a company goes over whole, and comes to rest', async () => {
  const { home, laptop, meet } = await twoPcs();
  const mara = home.org.create({ name: 'Mara', createdBy: humanId });
  const ben = home.org.create({ name: 'Ben', managerId: mara.id, createdBy: humanId });
  const chat = home.chats.create({ title: 'Launch', agentIds: [mara.id, ben.id], createdBy: humanId });
  const line = home.chats.send({ conversationId: chat.id, authorId: humanId, body: 'Hello' });
  const rounds = await meet();
  console.log(rounds);
  console.log(home.log.entries?.slice(-10), laptop.log.entries?.slice(-10));
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
  expect(laptop.chats.message(line.id)?.body).toBe('Hello');
});
