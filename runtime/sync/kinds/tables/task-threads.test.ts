import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { ensureTaskRoom } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { writeChatNotes } from '../../../storage/chats/chat-notes.ts';
import { CompanyOfMembers } from '../../members/company-of-members.test-support.ts';
import { sharedRecords, twoOpenPcs } from './two-open-pcs.test-support.ts';

test.each([
  ['the PC that deleted it speaks first', 'deleted'],
  ['the other one speaks first', 'renamed'],
  ['its lines come back before it does', 'lines first'],
  ['it is opened anew before the other one hears of it', 'opened'],
])('a task that one PC deletes and another renames later keeps its thread: %s', async (_, how) => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const task = home.tasks.create({ title: 'Ship', createdBy: mara }).id;
  const room = ensureTaskRoom(home, task).id;
  const say = ({ chats }: Services, body: string, authorId = humanId) =>
    chats.send({ conversationId: room, authorId, body, deliver: false });
  say(home, 'By train');
  await meet();
  laptop.chats.markRead(room, humanId, say(laptop, 'Not by train', mara).seq);
  writeChatNotes(laptop, room, 'Berlin', humanId);
  await meet();

  home.tasks.remove(task, humanId);
  for (const { clock } of [home, laptop]) clock.advance(secondMs);
  laptop.tasks.update(task, { title: 'Ship it' }, humanId);
  if (how !== 'deleted') await carry(laptop, home);
  for (const { clock } of [home, laptop]) clock.advance(secondMs);
  if (how === 'opened') {
    ensureTaskRoom(home, task);
    say(home, 'By ship');
  }
  if (how === 'lines first') {
    await carry(home, laptop);
    await carry(laptop, home, { only: 'messages' });
    // They are not taken for lines of a chat that nobody wants any more.
    const told = laptop.sync.records.vector();
    expect(home.sync.records.holes.lower(told)).not.toEqual(told);
  }
  await meet();
  for (const { tasks, chats } of [home, laptop]) {
    expect([tasks.get(task)?.title, chats.summaries([room])[0]?.unread]).toEqual(['Ship it', 0]);
    const bodies = chats.messages(room).flatMap(({ kind, body }) => (kind === 'text' ? body : []));
    expect(bodies.toSorted()).toEqual([...(how === 'opened' ? ['By ship'] : []), 'By train', 'Not by train']);
  }
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));

  // The next removal holds.
  laptop.tasks.remove(task, humanId);
  await meet();
  for (const { tasks, chats } of [home, laptop])
    expect([tasks.get(task), chats.get(room)]).toEqual([undefined, undefined]);
});

test('a thread that one PC deletes and opens anew is the same on both, though the other one has changed it meanwhile', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const [mara, ida] = ['Mara', 'Ida'].map((name) => home.agents.create({ name, createdBy: humanId }).id) as [
    string,
    string,
  ];
  const task = home.tasks.create({ title: 'Ship', createdBy: mara }).id;
  const room = ensureTaskRoom(home, task).id;
  home.chats.send({ conversationId: room, authorId: humanId, body: 'By train', deliver: false });
  await meet();

  home.chats.remove(room);
  for (const { clock } of [home, laptop]) clock.advance(secondMs);
  ensureTaskRoom(home, task);
  for (const { clock } of [home, laptop]) clock.advance(secondMs);
  laptop.chats.setMembers(room, { add: [ida] }, humanId);
  await carry(laptop, home);
  await meet();
  for (const { chats } of [home, laptop])
    expect(chats.messages(room).flatMap(({ kind, body }) => (kind === 'text' ? body : []))).toEqual(['By train']);
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('what two PCs write at once in a task without a thread reaches a third one that only one of them sees', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  const attic = await company.join(home, 'attic');
  const task = home.services.tasks.create({ title: 'Ship', createdBy: humanId }).id;
  await company.meet(home, office, attic);
  home.cut(attic);
  for (const { name, services } of [office, attic]) {
    const room = ensureTaskRoom(services, task).id;
    services.chats.send({ conversationId: room, authorId: humanId, body: `From ${name}`, deliver: false });
    company.clock.advance(1);
  }
  await company.settle();
  for (const { services } of [home, office, attic])
    expect(services.chats.messages(task).flatMap(({ kind, body }) => (kind === 'text' ? body : [])).toSorted()).toEqual([
      'From attic',
      'From office',
    ]);
});
