import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import type { Services } from '../../../services.ts';
import { readChatNotes, writeChatNotes } from '../../../storage/chats/chat-notes.ts';
import { sharedRecords, twoOpenPcs } from './two-open-pcs.test-support.ts';

/** A task that was made from a line of the chat. */
function askedIn(
  { chats, tasks }: Services,
  conversationId: string,
  task: { title: string; parentId?: string },
): string {
  const anchor = chats.send({ conversationId, authorId: humanId, body: task.title });
  return tasks.create({ ...task, createdBy: humanId }, { anchor }).id;
}

test('of each member of a chat the last joining or leaving counts, whatever else was changed and by which clock', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const [mara, ben, ida] = ['Mara', 'Ben', 'Ida'].map((name) => home.agents.create({ name, createdBy: humanId }).id);
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara!, ben!], createdBy: humanId }).id;
  await meet();
  const membersOn = ({ chats }: Services) =>
    chats
      .members(chatId)
      .map(({ memberId }) => memberId)
      .sort();
  const change = ({ chats }: Services, changes: { add?: string[]; remove?: string[] }) =>
    chats.setMembers(chatId, changes, humanId, { quiet: true });

  home.clock.advance(secondMs);
  change(home, { add: [ida!] });
  laptop.clock.advance(2 * secondMs);
  change(laptop, { remove: [ben!] });
  laptop.chats.update(chatId, { title: 'Lift-off' }, humanId);
  await meet();
  for (const pc of [home, laptop]) {
    expect([pc.chats.get(chatId)?.title, membersOn(pc)]).toEqual(['Lift-off', [humanId, mara, ida].sort()]);
  }

  laptop.clock.advance(-5 * hourMs);
  change(laptop, { add: [ben!], remove: [ida!] });
  await meet();
  for (const pc of [home, laptop]) expect(membersOn(pc)).toEqual([humanId, mara, ben].sort());
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('notes that were edited apart have the lines and ticks of both, and none that one took out', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const chat = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  const write = (pc: Services, text: string) => writeChatNotes(pc, chat, text, humanId);
  write(home, '- [ ] Cake\n- [ ] Tea\n- [ ] Milk');
  await meet();
  write(home, '- [x] Cake\n- [ ] Tea\n- [ ] Milk\n- [ ] Salt');
  write(laptop, '- [ ] Cake\n- [x] Milk');
  write(laptop, '- [ ] Bread\n- [ ] Cake\n- [x] Milk');
  const rounds = await meet();
  const joined = '- [ ] Bread\n- [x] Cake\n- [x] Milk\n- [ ] Salt';
  expect([home, laptop].map((pc) => readChatNotes(pc, chat).text)).toEqual([joined, joined]);
  expect(rounds.length).toBeLessThan(8);
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));

  // An older version of the app keeps what it doesn't know of them as it was.
  laptop.db.run(
    "UPDATE chat_notes SET text = replace(text, '- [ ] Bread\n', '') || '\nBy noon', version = version + 1",
  );
  write(home, `${joined}\n- [ ] Rice`);
  await meet();
  const texts = [home, laptop].map((pc) => readChatNotes(pc, chat).text.split('\n').sort());
  const lines = ['- [ ] Rice', '- [ ] Salt', '- [x] Cake', '- [x] Milk', 'By noon'];
  expect(texts).toEqual([lines, lines]);

  // What both have made of one line is for a person to decide.
  const told = vi.fn();
  for (const pc of [home, laptop]) pc.bus.on('notify', told);
  const changed = (pc: Services, to: string) => write(pc, readChatNotes(pc, chat).text.replace('By noon', to));
  changed(home, 'By ten');
  changed(laptop, 'By four');
  await meet();
  expect(told.mock.lastCall).toMatchObject([
    {
      title: 'Changed on two PCs: the notes of "Launch"',
      body: expect.stringMatching(/"By (ten|four)"/),
      route: `#/chat/${chat}`,
    },
  ]);
});

test('of one record each PC’s change stays, whichever part was changed later', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const chat = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  const task = home.tasks.create({ title: 'Ship', createdBy: humanId }).id;
  const given = home.tasks.create({ title: 'Pack', createdBy: humanId }).id;
  const ann = home.people.save({ name: 'Ann' }).id;
  const schedule = 'sch_1';
  insertRows(home.db, 'schedules', {
    id: schedule,
    owner_id: ben,
    kind: 'reminder',
    title: 'Daily',
    payload: '{"a":1}',
  });
  await meet();
  const homeId = home.identity.deviceId;
  const changes: [(pc: Services) => unknown, (pc: Services) => unknown][] = [
    [
      ({ chats }) => chats.update(chat, { title: 'Lift-off' }, humanId),
      ({ chats }) => chats.setMembers(chat, { add: [ben] }, humanId),
    ],
    // Who takes an agent over, since its PC is away, knows nothing of its new name.
    [({ agents }) => agents.update(ben, { name: 'Benno' }), ({ agents }) => agents.update(ben, { deviceId: homeId })],
    [
      ({ tasks }) => tasks.update(task, { private: true, doneWhen: 'It left', checklist: [{ text: 'Pack' }] }, humanId),
      ({ tasks }) => tasks.update(task, { notes: 'By train' }, humanId),
    ],
    [({ tasks }) => tasks.give(given, ben, humanId), ({ tasks }) => tasks.update(given, { priority: 2 }, humanId)],
    [
      ({ tasks }) => tasks.finish(task, { status: 'done', summary: 'Shipped' }, humanId),
      ({ tasks }) => tasks.update(task, { title: 'Ship it' }, humanId),
    ],
    [
      ({ chats }) => chats.update(chat, { settings: { notifications: 'off' } }, humanId),
      ({ chats }) => chats.update(chat, { settings: { history: 'full' } }, humanId),
    ],
    [({ people }) => people.save({ id: ann, name: 'Anna' }), ({ people }) => people.save({ id: ann, title: 'Sales' })],
    [
      ({ db }) => db.run("UPDATE schedules SET payload = '{}' WHERE id = ?", [schedule]),
      ({ db }) => db.run("UPDATE schedules SET title = 'Stand-up' WHERE id = ?", [schedule]),
    ],
  ];
  for (const [first, later] of changes) {
    await first(home);
    for (const { clock } of [home, laptop]) clock.advance(secondMs);
    await later(laptop);
    await meet();
  }
  for (const { chats, agents, tasks, people, db } of [home, laptop]) {
    expect([chats.get(chat)?.title, chats.members(chat).length]).toEqual(['Lift-off', 2]);
    expect(agents.get(ben)?.name).toBe('Benno');
    expect(tasks.get(task)).toMatchObject({
      title: 'Ship it',
      status: 'done',
      private: true,
      doneWhen: 'It left',
      notes: 'By train',
      ledger: { checklist: [{ text: 'Pack' }] },
    });
    expect(tasks.get(given)).toMatchObject({ assigneeId: ben, priority: 2 });
    expect(chats.get(chat)?.settings).toMatchObject({ notifications: 'off', history: 'full' });
    expect(people.get(ann)).toMatchObject({ name: 'Anna', title: 'Sales' });
    expect(db.get('SELECT title, payload FROM schedules WHERE id = ?', [schedule])).toEqual({
      title: 'Stand-up',
      payload: '{}',
    });
  }
  expect(laptop.agents.get(ben)?.deviceId).toBe(homeId);
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('of two changes of one thing the later stays, whichever PC was off meanwhile and links up first', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const task = home.tasks.create({ title: 'Ship', createdBy: humanId }).id;
  await meet();
  const pass = (ms: number) => {
    for (const { clock } of [home, laptop]) clock.advance(ms);
  };
  let words = 0;
  const change = ({ agents, tasks }: Services, word: string) => {
    tasks.update(task, { title: word }, humanId);
    agents.update(ben, { role: word });
  };
  for (const [earlier, later, first] of [
    [home, laptop, home],
    [home, laptop, laptop],
    [laptop, home, home],
    [laptop, home, laptop],
  ] as const) {
    const word = `word ${++words}`;
    pass(secondMs);
    change(earlier, 'An older word');
    pass(secondMs);
    change(later, word);
    // Another part of the record is changed after both, and the PC stays away for long.
    pass(secondMs);
    earlier.tasks.update(task, { notes: word }, humanId);
    pass(hourMs);
    await carry(first, first === home ? laptop : home);
    await meet();
    for (const { agents, tasks } of [home, laptop])
      expect([tasks.get(task)?.title, tasks.get(task)?.notes, agents.get(ben)?.role]).toEqual([word, word, word]);
  }
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('an older version of the app hears that a chat’s title is older than the change of its members', async () => {
  const { home, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const chat = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  await meet();
  const before = await home.sync.records.unitOf('conversations', chat);
  home.clock.advance(secondMs);
  home.chats.setMembers(chat, { add: [ben] }, humanId);
  const after = await home.sync.records.unitOf('conversations', chat);
  expect(after?.at).toBeGreaterThan(Number(before?.at));
  // It takes a part that is not named for changed with the whole.
  expect(after?.s?.times).toMatchObject({ 'title|title_named': before?.at });
});

test('both PCs say the same of what the person has read, though their lines stand in another order', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const say = ({ chats }: Services, authorId: string) =>
    chats.send({ conversationId, authorId, body: 'Hello', deliver: false });
  say(home, mara);
  say(home, humanId);
  await meet();
  say(home, mara);
  say(laptop, humanId);
  await meet();
  const readsOn = ({ sync }: Services) => sync.records.units.get('reads', conversationId);
  expect(readsOn(home)?.h).toBeDefined();
  expect(readsOn(laptop)).toEqual(readsOn(home));
});

test('both PCs say the same of what was read, though a long time apart placed a line elsewhere', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const say = ({ chats }: Services, authorId: string) =>
    chats.send({ conversationId, authorId, body: 'Hello', deliver: false });
  await meet();
  laptop.clock.advance(hourMs);
  say(laptop, mara);
  for (let line = 0; line < 45; line++) say(home, humanId);
  await meet();
  laptop.clock.advance(-hourMs);
  say(laptop, mara);
  await meet();
  for (const { chats } of [home, laptop]) {
    chats.markRead(conversationId, humanId, 47);
    await meet();
  }
  const readsOn = ({ sync }: Services) => sync.records.units.get('reads', conversationId);
  expect(readsOn(home)?.h).toBeDefined();
  expect(readsOn(laptop)).toEqual(readsOn(home));
});

test('a read mark goes along from line to line, though the ids of some do not sort by time', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Welcome', agentIds: [mara], createdBy: humanId }).id;
  for (let n = 1; n <= 8; n++) {
    home.clock.advance(secondMs);
    home.chats.send({ conversationId, authorId: mara, body: `Step ${n}`, clientId: `welcome:${n}`, deliver: false });
  }
  await meet();
  const readOn = ({ chats }: Services) => chats.members(conversationId).find((it) => it.memberId === humanId)?.readSeq;
  for (let seq = 1; seq <= 8; seq++) {
    home.chats.markRead(conversationId, humanId, seq);
    await meet();
    expect([readOn(home), readOn(laptop)]).toEqual([seq, seq]);
  }
});

test('a record keeps the name of another one that comes later, and fills it in then', async () => {
  const { home, laptop, carry, meet } = await twoOpenPcs();
  const boss = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  await meet();
  const manager = home.agents.create({ name: 'Ben', managerId: boss, createdBy: humanId }).id;
  const chatId = home.chats.create({ title: 'Launch', agentIds: [boss], createdBy: humanId }).id;
  const task = askedIn(home, chatId, { title: 'Ship' });
  home.agents.update(boss, { managerId: undefined });

  await carry(home, laptop, { only: 'tasks' });
  expect(laptop.tasks.get(task)?.conversationId).toBeUndefined();
  // An edit here goes back with the name.
  laptop.tasks.update(task, { title: 'Ship it' }, humanId);
  const told: unknown[] = [];
  laptop.bus.on('task.upserted', ({ conversationId }) => told.push(conversationId));
  await meet();
  expect(told).toContain(chatId);
  for (const { tasks, agents } of [home, laptop]) {
    expect(tasks.get(task)).toMatchObject({ title: 'Ship it', conversationId: chatId });
    expect(agents.get(manager)?.managerId).toBe(boss);
  }
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('a removal takes along what stood there, and not what others added meanwhile', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const chatId = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  const quest = home.tasks.create({ title: 'Ship', kind: 'quest', createdBy: humanId }).id;
  const part = home.tasks.create({ title: 'Pack', parentId: quest, createdBy: humanId }).id;
  await meet();

  home.chats.remove(chatId);
  home.tasks.remove(quest, humanId);
  laptop.clock.advance(hourMs);
  const added = askedIn(laptop, chatId, { title: 'Label', parentId: quest });
  laptop.chats.update(chatId, { title: 'Lift-off' }, humanId);
  laptop.chats.send({ conversationId: chatId, authorId: humanId, body: 'Anybody?' });
  await meet();
  for (const { chats, tasks } of [home, laptop]) {
    expect([chats.get(chatId), tasks.get(quest), tasks.get(part)]).toEqual([undefined, undefined, undefined]);
    expect(tasks.get(added)?.title).toBe('Label');
  }
  expect(await sharedRecords(laptop)).toEqual(await sharedRecords(home));
});

test('a long chat that is removed elsewhere is gone at once, and its lines follow in steps that nobody waits for', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const chatId = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  for (let n = 0; n < 450; n++)
    home.chats.send({ conversationId: chatId, authorId: humanId, body: `Line ${n}`, deliver: false });
  await meet();
  expect(laptop.chats.search('line')).toHaveLength(20);

  home.chats.remove(chatId);
  const rounds = await meet();
  expect([laptop.chats.get(chatId), laptop.chats.search('line')]).toEqual([undefined, []]);
  await expect.poll(() => laptop.chats.messageStore.idsIn(chatId)).toEqual([]);
  // No line needs a tombstone of its own.
  expect(rounds.flat()).toEqual([`conversations/${chatId}`]);
  expect((await meet()).flat()).toEqual([]);
});

test('a deleted line leaves its word in the same place on each PC', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [], createdBy: humanId }).id;
  const lines = [...'abcdefgh'].map((body) => {
    home.clock.advance(secondMs);
    return home.chats.send({ conversationId, authorId: humanId, body });
  });
  await meet();
  for (const { id, body } of lines) if ('bcdfg'.includes(body)) home.chats.removeMessage(id, humanId);
  await meet();
  const [here, there] = [home, laptop].map(({ chats }) =>
    chats.messages(conversationId).map(({ body, id }) => [body, id]),
  );
  expect(here?.map(([body]) => body?.replace('Message deleted', '-')).join('')).toBe('a---e--h');
  expect(there).toEqual(here);
});

test('an agent at work hears of a task that was corrected on another PC', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const ben = home.agents.create({ name: 'Ben', createdBy: humanId }).id;
  const { id: taskId } = home.tasks.create({ title: 'Order 10 chairs', assigneeId: ben, createdBy: humanId });
  await meet();
  const { id: runId } = home.runs.start({ agentId: ben, trigger: 'task', taskId });
  vi.spyOn(home.turns, 'activity').mockReturnValue([{ agentId: ben, runId, taskId, startedAt: 0 } as LiveActivity]);
  const told = vi.spyOn(home.turns, 'tellFirst');
  laptop.tasks.update(taskId, { title: 'Order 4 chairs' }, humanId);
  await meet();
  expect(told.mock.calls.map(([run, text]) => [run, text.includes('Title: "Order 4 chairs"')])).toEqual([
    [runId, true],
  ]);
});
