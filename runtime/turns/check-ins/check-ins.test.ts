import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { restampIds } from '../../numbers/restamp/restamp-ids.ts';
import { reconcile } from '../../start/reconcile.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { checkInCounts } from './agent-work-state.ts';
import { checkInNote } from './check-in-note.ts';
import { armCheckIn, nextCheckIn } from './check-in-wake.ts';
import { armOpenWorkCheckIn, checkInBookkeeping } from './check-ins.ts';
import { openWork } from './open-loops.ts';
import { teamNowSection } from './team-now-section.ts';

const minute = 60_000;

test('an unanswered line brings the agent back soon, then ever later, until it is left alone', async () => {
  const { services, chat, say, next, pass, attempts, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Hello');
  await (await next()).end('<idle/>');
  expect(checkInCounts(services)).toEqual({ open: ['Ben'], stuck: [] });
  const notes: string[] = [];
  for (const wait of [1, 60, 120]) {
    await pass(wait * minute - 1);
    expect(attempts).toEqual([]);
    await pass(1);
    const checkIn = await next();
    notes.push(checkIn.text);
    await checkIn.end('Hm');
    // It has answered, and nobody gave it anything to do.
    expect(checkInCounts(services)).toEqual({ open: [], stuck: [] });
  }
  expect(notes).toEqual([
    expect.stringContaining(`wrote to me in ${room} and my last turn sent no answer`),
    expect.stringMatching(/^My last turn ended without <idle\/>.* \(check-in 2 of 3\)$/),
    expect.stringMatching(/ \(check-in 3 of 3\)$/),
  ]);
  expect(services.wakes.list(ben)).toEqual([]);

  say(room, 'Still there?');
  await (await next()).end('Yes <idle/>');
  expect([services.wakes.list(ben), checkInCounts(services)]).toEqual([[], { open: [], stuck: [] }]);
});

test.each([
  ['Thank you so much, great work!', 0],
  ['Vielen Dank 🎉', 0],
  ['Thanks, and order two more', 1],
  ['Thanks, yes', 1],
  ['Thanks?', 1],
])('an agent that leaves "%s" without a word is brought back to it %i times', async (line, times) => {
  const { services, chat, say, next, ben } = await testTurns();
  say(chat([ben]), line);
  await (await next()).end('<idle/>');
  expect(services.wakes.list(ben)).toHaveLength(times);
});

test('the result with which a turn finishes a task answers a line in its room', async () => {
  const { services, say, next, ben } = await testTurns();
  const task = { title: 'What do we owe?', createdBy: humanId, assigneeKind: 'agent', assigneeId: ben } as const;
  const { id } = services.tasks.create(task);
  await (await next()).end('Which invoice? <idle/>');
  say(id, 'The newest');
  const turn = await next();
  services.tasks.finish(id, { status: 'done', summary: '900 €', runId: turn.runId }, ben);
  await turn.end('<idle/>');
  expect(services.wakes.list(ben)).toEqual([]);
});

test('open work is what nothing is set to bring back, and the manager sees who has some', async () => {
  const { services, mara, ben, ida } = await testCompany();
  const now = services.clock.now();
  const task = (title: string, more = {}) =>
    services.tasks.create({ title, createdBy: humanId, assigneeKind: 'agent', assigneeId: ben, ...more }).id;
  const plain = task('Plain');
  task('Tomorrow', { at: now + 24 * 60 * minute });
  task('Step', { parentId: task('Quest', { kind: 'quest' }), assigneeId: mara });
  const spec = { type: 'once', at: now + minute } as const;
  services.scheduler.create({ ownerId: ben, kind: 'reminder', title: 'Look', spec, taskId: task('Reminded') });
  expect(openWork(services, [ben])).toEqual([]);
  expect(armOpenWorkCheckIn(services, ben, now)).toBe(false);

  services.wakes.cancel(ben);
  expect(openWork(services, [ben]).map(({ title }) => title)).toEqual(['Plain']);
  expect(armOpenWorkCheckIn(services, ben, now + 30 * minute)).toBe(true);
  expect(services.wakes.list(ben)).toMatchObject([
    { taskId: plain, note: expect.stringContaining(`${plain} "Plain"`) },
  ]);
  services.agents.update(ida, { status: 'paused' });
  expect(teamNowSection(services, mara)).toMatch(
    /^## My team now\nOpen, not running: Ben \(1 tasks, next look \d\d:\d\d\)\.\nPaused: Ida\.$/,
  );
});

test('an agent that was paused takes up its open work, wherever the person let it go on', async () => {
  const { services, next, ben } = await testTurns();
  services.agents.update(ben, { status: 'paused' });
  services.tasks.repo.insert(sampleTask('offer', { assigneeId: ben }));
  // As the agent's record comes from the PC where the person pressed Resume.
  services.agents.update(ben, { status: 'idle' });
  expect((await next()).text).toContain('Still open with nothing set to bring me back: offer');
});

test('a check-in names no work that was deleted or ended since, and wakes nobody when nothing is left', async () => {
  const { services, chat, say, next, pass, attempts, ben } = await testTurns();
  for (const id of ['order', 'offer', 'letter']) services.tasks.repo.insert(sampleTask(id, { assigneeId: ben }));
  say(chat([ben]), 'Hello');
  await (await next()).end('Hello <idle/>');
  expect(nextCheckIn(services, ben)?.note).toContain('order "');
  services.tasks.remove('order', humanId);
  services.tasks.finish('letter', { status: 'done', summary: 'Sent' }, humanId);
  await pass(60 * minute);
  const turn = await next();
  expect(turn.text).toMatch(/I wrote <idle\/>, but still open with nothing set to bring me back: offer "[^;]*$/);
  await turn.end('<idle/>');

  expect(nextCheckIn(services, ben)?.note).toContain('offer "');
  services.tasks.finish('offer', { status: 'done', summary: 'Sent' }, humanId);
  await pass(3 * 60 * minute);
  expect([attempts.length, nextCheckIn(services, ben)]).toEqual([0, undefined]);
});

test('after a turn for a colleague, the agent is brought back to the owner’s work for the owner alone', async () => {
  const { services, chat, say, next, ben, ann } = await testTurns();
  const room = chat([ben]);
  services.chats.setMembers(room, { add: [ann] }, humanId);
  services.tasks.repo.insert(sampleTask('offer', { assigneeId: ben }));
  say(room, 'Hello', { authorId: ann });
  await (await next()).end('Hello <idle/>');
  expect(nextCheckIn(services, ben)).toMatchObject({ taskId: 'offer', wokenBy: [{ id: humanId }] });
});

test('after a start the agents with open work are looked in on one after another', async () => {
  const { services, mara, ben, theo, ida } = await testCompany();
  services.pcs.store.upsert(testDevice('laptop'));
  services.agents.update(ida, { deviceId: 'laptop' });
  for (const id of [mara, ida, ben, theo]) services.tasks.repo.insert(sampleTask(`of-${id}`, { assigneeId: id }));
  reconcile(services);
  expect(nextCheckIn(services, ida)).toBeUndefined();
  const times = [mara, ben, theo].map((id) => nextCheckIn(services, id)!.dueAt - services.clock.now());
  expect(times).toEqual([30 * minute, 30 * minute + 10_000, 30 * minute + 20_000]);
});

test('a reminder or the agent’s own wake covers a quest and its to-dos alike', async () => {
  const { services, mara, ben } = await testCompany();
  const task = (id: string, more = {}) => services.tasks.repo.insert(sampleTask(id, { assigneeId: ben, ...more }));
  for (const id of ['a', 'b', 'c']) {
    task(id, { kind: 'quest' });
    task(`${id}-step`, { parentId: id, status: id === 'a' ? 'open' : 'done' });
  }
  task('hers', { assigneeId: mara, priority: 1 });
  const open = () => openWork(services, [ben, mara]).map(({ id }) => id);
  expect(open().sort()).toEqual(['a-step', 'b', 'c', 'hers']);

  const spec = { at: services.clock.now() + minute };
  services.scheduler.create({ ownerId: mara, kind: 'reminder', title: 'Look', spec, taskId: 'a' });
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'task', taskId: 'b-step' });
  services.wakes.wake({ wokenBy: ownersWords, agentId: mara, reason: 'task', taskId: 'c' });
  expect(open()).toEqual(['hers', 'c']);
  // A turn has taken it: nothing comes after that turn.
  services.wakes.claim(ben);
  expect(open()).toEqual(['hers', 'b', 'c']);
});

test('the note of an agent that called itself idle names three of its open tasks', () => {
  const loops = [...'abcde'].map((id) => ({ kind: 'task', id, title: id.toUpperCase() }) as const);
  expect(checkInNote(loops, 0, { idle: true })).toMatch(
    /^I wrote <idle\/>, but still open with .*: a "A"; b "B"; c "C" \(\+2 more\)\. .*<idle\/>\.$/,
  );
});

const workedCheckIn = { outcome: 'done', wasCheckIn: true, didWork: true, idle: false, unanswered: false } as const;

test('an agent that works at every check-in and never ends counts as stuck after twelve', async () => {
  const { services, ben } = await testCompany();
  const armed = Array.from({ length: 12 }, () => {
    checkInBookkeeping(services, { wokenBy: ownersWords, ...workedCheckIn, agentId: ben });
    return nextCheckIn(services, ben) !== undefined;
  });
  expect(armed).toEqual([...Array(11).fill(true), false]);
  services.tasks.repo.insert(sampleTask('offer', { assigneeId: ben }));
  expect(checkInCounts(services)).toEqual({ open: [], stuck: ['Ben'] });
});

test('a check-in is set also when the chat cannot be read', async () => {
  const { services, chat, ben } = await testCompany();
  const conversationId = chat([ben]);
  services.chats.messages = () => {
    throw new Error('disk');
  };
  checkInBookkeeping(services, {
    wokenBy: ownersWords,
    ...workedCheckIn,
    agentId: ben,
    conversationId,
    unanswered: true,
  });
  expect(nextCheckIn(services, ben)?.note).toContain('Someone');
});

test('an agent whose id has moved is not looked in on twice', async () => {
  const { services, ben } = await testCompany();
  const arm = (agentId: string) =>
    armCheckIn(services, { wokenBy: ownersWords, agentId, dueAt: services.clock.now() + 1 });
  arm(ben);
  const { ids } = restampIds(services.db, new Map(), new Map([[1, 2]]));
  const moved = new Map(ids).get(ben) ?? '';
  arm(moved);
  expect(services.wakes.list(moved)).toHaveLength(1);
});
