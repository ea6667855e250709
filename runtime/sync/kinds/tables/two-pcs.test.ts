import { expect, test } from 'vitest';
import { companyRoomId, humanId } from '../../../../common/ids.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { writeChatNotes } from '../../../memory/chat-notes.ts';
import { sharedRecords, twoPcs } from './two-pcs.test-support.ts';

test('a company goes over whole, changes on both sides, and comes to rest', async () => {
  const { home, laptop, meet } = await twoPcs();
  const mara = home.org.create({ name: 'Mara', createdBy: humanId }).id;
  const ben = home.org.create({ name: 'Ben', managerId: mara, createdBy: humanId }).id;
  const person = home.people.save({ name: 'Ann', title: 'Sales' }).id;
  const space = home.org.spaces.save({ name: 'Lab' });
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara, ben], createdBy: humanId }).id;
  const line = home.chats.send({ conversationId, authorId: humanId, body: 'Hello' });
  const old = home.chats.send({ conversationId, authorId: mara, body: 'Draft' });
  const quest = home.tasks.create({
    title: 'Ship',
    conversationId,
    assigneeKind: 'agent',
    assigneeId: ben,
    createdBy: humanId,
  });
  const step = home.tasks.create({ title: 'Pack', parentId: quest.id, assigneeKind: 'human', createdBy: mara });
  const schedule = home.scheduler.create({
    ownerId: mara,
    conversationId,
    kind: 'reminder',
    title: 'Look',
    spec: { everyMs: 3_600_000, tz: 'UTC' },
  });
  writeChatNotes(home, conversationId, 'Berlin', mara);
  insertRows(home.db, 'knowledge', {
    id: 'kn_1',
    scope: 'company',
    kind: 'fact',
    title: 'Tea',
    body: 'Green',
    source: {},
  });

  const log = [await meet()];
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));

  laptop.chats.update(conversationId, { title: 'Lift-off' }, humanId);
  laptop.chats.edit(line.id, 'Hello all', humanId);
  laptop.chats.removeMessage(old.id, mara);
  laptop.tasks.finish(step.id, { status: 'done', summary: 'Packed' }, humanId);
  laptop.org.update(ben, { role: 'Packer' });
  laptop.scheduler.update(schedule.id, { active: false }, humanId);
  home.chats.send({ conversationId, authorId: humanId, body: 'And now?' });
  home.org.archive(ben);
  log.push(await meet());
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));

  laptop.chats.remove(conversationId);
  laptop.scheduler.remove(schedule.id);
  laptop.tasks.remove(quest.id, humanId);
  log.push(await meet());
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
  (await import('node:fs')).writeFileSync(
    '/tmp/tables-log.json',
    JSON.stringify(log, null, 1) + JSON.stringify([home.log.problems(), laptop.log.problems()]),
  );
  void [person, space.id, companyRoomId];
});
