import { expect, onTestFinished, test, vi } from 'vitest';
import { changedLineOf } from '../../../../common/chats/line-rules.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import type { Services } from '../../../services.ts';
import { cameFromElsewhere } from '../../../storage/arrived.ts';
import { writeChatNotes } from '../../../storage/chats/chat-notes.ts';
import { SyncRecords } from '../../records/sync-records.ts';
import { syncKinds } from '../sync-kinds.ts';
import { twoPcs } from '../two-pcs.test-support.ts';
import { sharedRecords, twoOpenPcs } from './two-open-pcs.test-support.ts';

test('whatever changes on one PC is alike on the other, which has nothing to add', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  await meet();
  const made: Record<string, string> = {};
  const id = (name: string) => made[name] ?? '';
  const say = ({ chats }: Services, authorId: string, body: string, more = {}) =>
    chats.send({ conversationId: id('chat'), authorId, body, ...more }).id;

  const asks = ({ chats, tasks }: Services, line: string, widget?: object) => {
    const ask = {
      title: 'Red or blue?',
      assigneeKind: 'human',
      createdBy: id('hire'),
      widget: widget && { ...widget },
    } as const;
    return tasks.create(ask, { anchor: chats.requireMessage(id(line)) }).id;
  };

  const steps: [what: string, on: Services, change: (pc: Services) => unknown][] = [
    ['hire', home, ({ agents }) => agents.create({ name: 'Mara', createdBy: humanId }).id],
    ['hire below', home, ({ agents }) => agents.create({ name: 'Ben', managerId: id('hire'), createdBy: humanId }).id],
    ['space', laptop, ({ agents }) => agents.spaces.save({ name: 'Lab' }).id],
    ['person', home, ({ people }) => people.save({ name: 'Ann', title: 'Sales' }).id],
    [
      'chat',
      laptop,
      ({ chats }) =>
        chats.create({
          title: 'Launch',
          agentIds: [id('hire'), id('hire below')],
          people: [id('person')],
          createdBy: humanId,
        }).id,
    ],
    [
      'chat of a mailbox',
      home,
      ({ chats }) =>
        chats.create({
          title: 'dana@x.example',
          agentIds: [id('hire')],
          createdBy: systemId,
          settings: { mailboxes: [{ id: 'app:post', name: 'dana@x.example' }] },
        }).id,
    ],
    ['line', home, (pc) => say(pc, humanId, 'Who packs?')],
    ['answer', home, (pc) => say(pc, id('hire'), 'Ben does.')],
    [
      'quest',
      home,
      ({ tasks }) =>
        tasks.create({
          title: 'Ship',
          kind: 'quest',
          assigneeKind: 'agent',
          assigneeId: id('hire'),
          createdBy: humanId,
        }).id,
    ],
    [
      'part',
      home,
      ({ tasks }) =>
        tasks.create({ title: 'Pack', parentId: id('quest'), assigneeKind: 'human', createdBy: id('hire') }).id,
    ],
    ['task of the team', laptop, ({ tasks }) => tasks.create({ title: 'Label', createdBy: humanId }).id],
    ['paused task', laptop, ({ tasks }) => tasks.pause(id('quest'), humanId).id],
    [
      'line that lets it go on',
      laptop,
      ({ chats }) => chats.send({ conversationId: id('quest'), authorId: humanId, body: 'Go on.' }).id,
    ],
    ['ask', home, (pc) => asks(pc, 'answer', { type: 'choice', question: 'Which?', options: ['Red', 'Blue'] })],
    ['reply to it', laptop, (pc) => say(pc, humanId, 'Blue', { replyTo: id('answer') })],
    [
      'reminder',
      home,
      ({ scheduler }) =>
        scheduler.create({ ownerId: id('hire'), kind: 'reminder', title: 'Look', spec: { everyMs: hourMs, tz: 'UTC' } })
          .id,
    ],
    ['notes', laptop, (pc) => writeChatNotes(pc, id('chat'), 'Berlin', humanId)],
    [
      'knowledge',
      home,
      ({ db }) => insertRows(db, 'knowledge', { id: 'kn_1', scope: 'company', kind: 'fact', title: 'Tea', source: {} }),
    ],
    [
      'appointment',
      home,
      async ({ calendar, clock }) =>
        (await calendar.add({ text: 'Dentist', startAt: clock.now(), kind: 'event' }, humanId)).event.id,
    ],
    ['moved appointment', laptop, ({ calendar }) => calendar.move(id('appointment'), hourMs, 2 * hourMs, 0, humanId)],
    ['edited line', laptop, ({ chats }) => chats.edit(id('line'), 'Who packs today?', humanId)],
    ['deleted line', laptop, ({ chats }) => chats.removeMessage(id('answer'), humanId)],
    ['finished part', laptop, ({ tasks }) => tasks.finish(id('part'), { status: 'done', summary: 'Packed' }, humanId)],
    ['reminder off', laptop, ({ scheduler }) => scheduler.update(id('reminder'), { active: false }, humanId)],
    ['member gone', laptop, ({ chats }) => chats.setMembers(id('chat'), { remove: [id('hire below')] }, humanId)],
    ['archived chat', home, ({ chats }) => chats.archive(id('chat'))],
    ['to-do in it', home, (pc) => asks(pc, 'line')],
    ['archived again', laptop, ({ chats }) => chats.archive(id('chat'))],
    ['important line in it', home, (pc) => say(pc, id('hire'), 'Fire!', { priority: 'important' })],
    ['archived agent', home, ({ agents }) => agents.archive(id('hire'))],
    ['forgotten', home, ({ db }) => db.run("DELETE FROM knowledge WHERE id = 'kn_1'")],
    ['deleted appointment', home, ({ calendar }) => calendar.remove(id('appointment'), humanId)],
    ['deleted reminder', laptop, ({ scheduler }) => scheduler.remove(id('reminder'))],
    ['deleted quest', laptop, ({ tasks }) => tasks.remove(id('quest'), humanId)],
    ['deleted chat', home, ({ chats }) => chats.remove(id('chat'))],
    ['deleted person', home, ({ people }) => people.remove(id('person'))],
  ];
  const added: Record<string, string[]> = {};
  for (const [what, on, change] of steps) {
    made[what] = String(await change(on));
    for (const { clock } of [home, laptop]) clock.advance(1000);
    // What listeners do follows at once.
    await new Promise(setImmediate);
    const answers = (await meet({ scattered: true }))
      .filter((_, round) => (round % 2 === 0) === (on === laptop))
      .flat();
    if (answers.length > 0) added[what] = answers;
    expect([what, await sharedRecords(laptop)]).toEqual([what, await sharedRecords(home)]);
  }
  expect(added).toEqual({});
  // A line that came before its chat.
  const problems = new Set([home, laptop].flatMap(({ log }) => log.problems()));
  expect(problems).toEqual(new Set(['synced unit not applied']));
});

test('what only a newer app knows of a record outlives edits on a PC with an older one, and its update', async () => {
  const addColumn = ({ db }: Services) => db.exec('ALTER TABLE tasks ADD COLUMN colour TEXT');
  const { home, laptop, meet } = await twoPcs(addColumn);
  insertRows(home.db, 'tasks', { id: 't1', title: 'Paint', colour: 'red' });
  await meet();
  laptop.db.run("UPDATE tasks SET title = 'Paint it'");
  await meet();

  addColumn(laptop);
  laptop.sync.records = new SyncRecords(laptop, syncKinds(laptop), '99.0.0');
  onTestFinished(laptop.sync.records.attach());
  await laptop.sync.records.stamped();
  expect(laptop.sync.records.units.get('tasks', 't1')?.v, 'the update is no change').toBe(
    home.sync.records.units.get('tasks', 't1')?.v,
  );
  laptop.db.run("UPDATE tasks SET title = 'Paint it now'");
  await meet();
  for (const { db } of [home, laptop])
    expect(db.get('SELECT title, colour FROM tasks')).toEqual({ title: 'Paint it now', colour: 'red' });
});

test('a turn hears that a line was changed on another PC once the note of that is there', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const agentIds = [home.agents.create({ name: 'Mara', createdBy: humanId }).id];
  const chat = home.chats.create({ title: 'Launch', agentIds, createdBy: humanId }).id;
  const [edited = '', deleted = ''] = ['Two', 'Three'].map(
    (body) => home.chats.send({ conversationId: chat, authorId: humanId, body }).id,
  );
  await meet();
  const heard: Record<string, boolean> = {};
  vi.spyOn(laptop.turns, 'lineChanged').mockImplementation(({ id }) => {
    heard[id] = laptop.chats.messages(chat).some((note) => changedLineOf(note) === id);
  });
  home.chats.edit(edited, 'Four', humanId);
  home.chats.removeMessage(deleted, humanId);
  await meet();
  expect(heard).toEqual({ [edited]: true, [deleted]: true });
});

test('a file that two PCs stored under two names has one, in titles, lists and searches', async () => {
  const names = ['Offer.txt', 'Draft.txt'];
  const both = 'Draft offer.txt';
  const { home, laptop, meet } = await twoPcs(async (...pcs) => {
    for (const [at, { files, media }] of pcs.entries()) {
      media.record(await files.put(Buffer.from('Tea'), names[at] ?? ''));
      media.record(await files.put(Buffer.from('Milk'), both));
    }
  });
  await meet();
  const namesOf = ({ media }: Services, text?: string) =>
    media.library
      .list({ text })
      .map(({ name }) => name)
      .sort();
  const name = namesOf(home).find((one) => one !== both) ?? '';
  const known = [name, both].sort();
  for (const pc of [home, laptop]) {
    const titles = pc.media.library.list().map(({ fileId }) => pc.files.get(fileId)?.name);
    expect([titles.sort(), namesOf(pc), namesOf(pc, name.slice(0, 5))]).toEqual([known, known, known]);
  }
});

test('whatever is told of a record that came says so, by whichever service, and what follows from it here does not', async () => {
  const { home, laptop, meet } = await twoPcs();
  const { chats, accounts, people, calendar, clock } = home;
  const chatOf = (title: string) => chats.create({ title, agentIds: [], createdBy: humanId }).id;
  const planOf = (provider: 'claude' | 'codex') => accounts.save(accounts.blank(provider, { auth: 'cli' })).id;
  const [chat, left, plan, oldPlan] = [chatOf('Launch'), chatOf('Trip'), planOf('claude'), planOf('codex')];
  const line = chats.send({ conversationId: chat, authorId: humanId, body: 'Hello' }).id;
  const person = people.save({ name: 'Ann', title: 'Sales' }).id;
  const entry = (await calendar.add({ text: 'Dentist', startAt: clock.now(), kind: 'event' }, humanId)).event.id;
  await meet();

  const told: Record<string, boolean[]> = {};
  laptop.bus.onAny((event, data) => {
    const { id } = { ...(data as { id?: string }) };
    if (id) told[`${event} ${id}`] = [...(told[`${event} ${id}`] ?? []), cameFromElsewhere(data as object)];
  });
  laptop.bus.on('conversation.removed', () => laptop.chats.update(chat, { title: 'Lift-off' }, humanId));
  chats.update(chat, { title: 'Start' }, humanId);
  chats.remove(left);
  chats.removeMessage(line, humanId);
  accounts.updateLimits(plan, { windows: [], readAt: clock.now() });
  await accounts.remove(oldPlan);
  people.remove(person);
  calendar.remove(entry, humanId);
  await meet();
  expect(told).toMatchObject({
    [`conversation.removed ${left}`]: [true],
    [`message.removed ${line}`]: [true],
    [`account.upserted ${plan}`]: [true],
    [`account.removed ${oldPlan}`]: [true],
    [`person.removed ${person}`]: [true],
    [`calendar.removed ${entry}`]: [true],
    [`conversation.upserted ${chat}`]: expect.arrayContaining([true, false]),
  });
});
