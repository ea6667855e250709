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

/** Three PCs of one person, who sits at each of them. */
async function threePcs() {
  const { company, home, office } = await CompanyOfMembers.start();
  const attic = await company.join(home, 'attic');
  const pcs = [home, office, attic];
  const newTask = async () => {
    const { id } = home.services.tasks.create({ title: 'Ship', createdBy: humanId });
    await company.meet(...pcs);
    return id;
  };
  const say = ({ services }: (typeof pcs)[number], task: string, body: string) => {
    const conversationId = ensureTaskRoom(services, task).id;
    services.chats.send({ conversationId, authorId: humanId, body, deliver: false });
    company.clock.advance(secondMs);
  };
  const lines = (task: string) =>
    pcs.map(({ services: { chats } }) =>
      chats.get(task) ? chats.messages(task).flatMap(({ kind, body }) => (kind === 'text' ? body : [])) : 'no thread',
    );
  return { company, home, office, attic, pcs, newTask, say, lines };
}

test('what two PCs write at once in a task without a thread reaches a third one that only one of them sees', async () => {
  const { company, home, office, attic, newTask, say, lines } = await threePcs();
  const task = await newTask();
  home.cut(attic);
  say(office, task, 'From the office');
  say(attic, task, 'From the attic');
  await company.settle();
  expect(lines(task).map((each) => [...each].toSorted())).toEqual(Array(3).fill(['From the attic', 'From the office']));
});

test('a deleted task leaves no chat, whatever was done with it on a PC that had not heard of that', async () => {
  const { company, home, office, attic, pcs, newTask, say, lines } = await threePcs();
  const did: Record<string, (task: string) => unknown> = {
    opened: (task) => ensureTaskRoom(office.services, task, humanId),
    renamed: (task) => office.services.tasks.update(task, { title: 'Ship it' }, humanId),
    ticked: (task) => office.services.tasks.finish(task, { status: 'done', summary: 'Done' }, humanId),
  };
  for (const [what, work] of Object.entries(did)) {
    const task = await newTask();
    home.cut(office);
    office.cut(attic);
    work(task);
    company.clock.advance(secondMs);
    home.services.tasks.remove(task, humanId);
    await company.meet(...pcs);
    expect(lines(task), what).toEqual(Array(3).fill('no thread'));
  }

  // One that somebody changed later comes back with all that was said there, though the others had agreed that it is gone.
  const task = await newTask();
  home.cut(office);
  home.cut(attic);
  home.services.tasks.remove(task, humanId);
  say(office, task, 'By train');
  await company.settle();
  office.cut(attic);
  attic.services.tasks.update(task, { title: 'Ship it' }, humanId);
  await company.meet(home, office);
  expect(lines(task)).toEqual(['no thread', 'no thread', ['By train']]);
  await company.meet(...pcs);
  expect(lines(task)).toEqual(Array(3).fill(['By train']));
});
