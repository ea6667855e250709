import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { ringPerson } from '../../calls/ring/ring-request.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { openDirectChat } from '../chats/direct/open-direct-chat.ts';

type Company = Awaited<ReturnType<typeof testTurns>>;

/** A group of Ben and Theo, in which Ben works: at a line, or at a task that is talked about there. */
async function benAtWork(about: 'line' | 'task', deaf = false) {
  const company = await testTurns({ deaf });
  const { services, chat, say, next, ben, theo } = company;
  const room = chat([ben, theo]);
  if (about === 'line') say(room, '@Ben Book the train', { mentions: [ben] });
  else services.tasks.create({ title: 'Book the train', assigneeId: ben, createdBy: humanId, conversationId: room });
  return { ...company, room, turn: await next() };
}

const places: [string, (company: Company & { room: string }) => unknown][] = [
  ['a chat that is deleted', ({ services, room }) => services.chats.remove(room)],
  [
    'an agent that is taken out',
    ({ services, room, ben }) => services.chats.setMembers(room, { remove: [ben] }, humanId),
  ],
];

test.each(places)(
  'work there ends with %s, though the app ends right then, and nothing begins again',
  async (_, take) => {
    for (const deaf of [false, true]) {
      const company = await benAtWork('line', deaf);
      take(company);
      await settled();
      expect(company.turn.signal.aborted).toBe(true);
      if (deaf) await company.crash();
      await company.pass(hourMs);
      expect([company.attempts.map(({ text }) => text), company.services.wakes.list(company.ben)]).toEqual([[], []]);
    }
  },
);

test.each(places)('work on a task outlives %s', async (_, take) => {
  const company = await benAtWork('task');
  const { services, turn, restart, next, ben } = company;
  take(company);
  await settled();
  expect(turn.signal.aborted).toBe(false);
  await restart();
  const again = await next();
  expect(again.text).toContain('Book the train');
  await again.end('Booked');
  expect(services.runs.list(ben, 1)).toMatchObject([{ status: 'done' }]);
});

test.each(places)('a failed turn is not tried again for %s', async (_, take) => {
  const company = await benAtWork('line');
  await company.turn.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  take(company);
  await company.pass(hourMs);
  expect(company.attempts.map(({ text }) => text)).toEqual([]);
});

test('the reminders of an archived agent go with its tasks, and are back with it once it is restored', async () => {
  const { services, pass, next, attempts, ben, mara, chat } = await testTurns();
  const note = { ownerId: ben, kind: 'reminder', conversationId: chat([ben]) } as const;
  services.scheduler.create({ ...note, title: 'Water the plants', spec: { everyMs: dayMs } });
  services.agents.archive(ben);
  await pass(dayMs);
  const turn = await next();
  expect(services.runs.list(mara, 1)).toMatchObject([{ conversationId: openDirectChat(services, humanId, mara) }]);
  expect(turn.text).toContain('I am awake again for the note that I took over from Ben (archived) (every 1d)');
  expect(services.runs.list(mara, 1)).toMatchObject([{ trigger: 'schedule' }]);
  await turn.end('Watered <idle/>');
  services.agents.restore(ben);
  await pass(dayMs);
  await (await next()).end('Watered <idle/>');
  expect(services.runs.list(ben, 1)).toMatchObject([{ trigger: 'schedule' }]);
  expect(attempts.map(({ text }) => text)).toEqual([]);
});

test('a single reminder or line that came due while its agent was archived, and that nobody took, comes after all', async () => {
  const { services, pass, restart, next, attempts, chat, ben, mara, ida, theo } = await testTurns();
  for (const id of [theo, ida, mara]) services.agents.archive(id);
  const { id: last } = services.agents.create({ name: 'Zoe', createdBy: humanId });
  const at = services.clock.now() + hourMs;
  const once = { ownerId: ben, conversationId: chat([ben]), spec: { at } };
  services.scheduler.create({ ...once, kind: 'reminder', title: 'Call the dentist' });
  services.scheduler.create({ ...once, kind: 'message', title: 'Good morning' });
  services.agents.archive(ben);
  await pass(2 * hourMs);
  await restart();
  expect([attempts.length, services.scheduler.list({ ownerId: last })]).toEqual([0, []]);
  services.agents.restore(ben);
  const { text } = await next();
  expect(text).toContain('Call the dentist');
  expect(text).toContain('My message planned for');
});

test.each([
  ['', false],
  [', though the app ends right then', true],
])('what only a colleague who leaves had ordered and read ends, and the owner is told%s', async (_, isKilled) => {
  const { services, chat, crash, ann, ben, theo } = await testTurns();
  const notify = vi.spyOn(services.notifications, 'notify');
  const [theirs, everybodys] = [false, true].map((humans) => chat([ben, theo], { people: [ann], humans }));
  const order = (title: string, conversationId: string | undefined, behind: string[]) =>
    services.scheduler.create({
      ownerId: ben,
      kind: 'reminder',
      title,
      conversationId,
      spec: { everyMs: dayMs },
      payload: { behind },
    });
  order('Tell Ann the weather', theirs, [ann]);
  order('Tell Ann the news', undefined, [ann]);
  order('Tell all the weather', everybodys, [ann]);
  order('Count the stock', theirs, []);
  const killed = isKilled && vi.spyOn(services.people, 'finishLeaving').mockReturnValue();
  services.people.revoke(ann);
  if (killed) {
    killed.mockRestore();
    await crash();
  }
  expect(
    services.scheduler
      .list({ active: true })
      .map(({ title }) => title)
      .sort(),
  ).toEqual(['Count the stock', 'Tell all the weather']);
  const body = 'Ben did this for Ann alone, who no longer reads it.';
  expect(notify.mock.calls).toEqual([
    [{ person: humanId }, expect.objectContaining({ title: 'Ended: Tell Ann the weather', body })],
    [{ person: humanId }, expect.objectContaining({ title: 'Ended: Tell Ann the news', body })],
  ]);
});

test('who does something for a colleague who leaves hears of that', async () => {
  const { services, ann } = await testTurns();
  const [bob, kim] = ['Bob', 'Kim'].map((name) => services.people.save({ name }).id);
  const give = (title: string, assigneeId: string | undefined, createdBy = ann) =>
    services.tasks.create({ title, assigneeKind: 'human', assigneeId, createdBy });
  const { id: taskId } = give('Print', bob);
  for (const title of ['Fold', 'Post']) give(title, kim);
  give('Count', undefined);
  give('Sing', bob, humanId);
  const told = vi.fn();
  services.bus.on('person.notice', told);
  services.people.revoke(ann);
  expect(told.mock.calls).toEqual([
    [expect.objectContaining({ personId: bob, title: 'Ann, who gave you this, has left: Print', taskId })],
    [expect.objectContaining({ personId: kim, title: 'Ann, who gave you this, has left: 2 tasks' })],
  ]);
});

test('a line to nobody goes past a manager who is paused, also one that already waits for it', async () => {
  const { services, chat, say, next, woken, mara, ben, ida } = await testTurns();
  const [busy, room] = [chat([mara]), chat([mara, ben, ida])];
  say(busy, 'Write the report');
  await next();
  say(room, 'Who has the key?');
  await settled();
  expect(woken()).toMatchObject({ Mara: expect.stringContaining('message') });
  services.agents.update(mara, { status: 'paused' });
  const texts = [(await next()).text, (await next()).text];
  expect(texts).toEqual([expect.stringContaining('Who has the key?'), expect.stringContaining('Who has the key?')]);
});

test('the answer to an agent that has left the group since reaches it without the chat', async () => {
  const { services, chat, next, restart, ben, theo } = await testTurns();
  const room = chat([ben, theo]);
  const body = '```ui\n{"type":"choice","title":"Which train?","options":["Early","Late"]}\n```';
  const line = services.chats.postAgentMessage(room, ben, undefined, { body, state: 'final' });
  services.chats.setMembers(room, { remove: [ben] }, humanId);
  await restart();
  services.tasks.answer({ messageId: line.id, blockIndex: 0, answer: { choice: 'Late' }, by: humanId });
  expect((await next()).text).toContain('Late');
});

test.each<(typeof places)[number]>([
  ...places,
  ['an agent that is archived', ({ services, ben }) => services.agents.archive(ben)],
])('no ring goes on for %s, and none that waited begins', async (_, take) => {
  for (const waits of [false, true]) {
    const company = await testTurns();
    const { services, chat, ben, theo, mara } = company;
    const { rings } = services.calls;
    const room = chat([ben, theo]);
    const rung: [string, string][] = [
      [ben, room],
      [mara, chat([mara])],
    ];
    for (const [agentId, conversationId] of waits ? rung.reverse() : rung) {
      const wanted = { whose: ownersWords, why: 'The van', devices: 'auto', alert: 'sound' } as const;
      await ringPerson(services, { ...wanted, agentId, conversationId });
    }
    take({ ...company, room });
    await settled();
    expect(rings.ringing()?.agents).toEqual([mara]);
    rings.decline(rings.ringing()!.callId, { name: 'PC' });
    await settled();
    expect(rings.ringing()).toBeUndefined();
  }
});

test('a task goes in one step with its steps and its room, so that a kill leaves none of them', async () => {
  const { services, ben } = await testCompany();
  const { db, tasks, paths } = services;
  const { id } = tasks.create({ title: 'Feed the quokka', assigneeId: ben, createdBy: humanId });
  const step = tasks.create({ title: 'Buy leaves', assigneeId: ben, parentId: id, createdBy: humanId });
  const ids = [id, step.id];
  await callMethod(services, 'chats.thread', { taskId: id });
  const onDisk = new Database(databaseFile(paths), { readonly: true });
  onTestFinished(() => onDisk.close());
  const left = new Set<unknown>();
  const run = db.run.bind(db);
  vi.spyOn(db, 'run').mockImplementation((sql, params) => {
    const result = run(sql, params);
    const find = (table: string) => `SELECT id FROM ${table} WHERE id IN (?, ?)`;
    left.add(onDisk.all(`${find('tasks')} UNION ALL ${find('conversations')}`, [...ids, ...ids]).length);
    return result;
  });
  tasks.remove(id, humanId);
  expect([...left]).toEqual([3, 0]);
});
