import { expect, test, vi } from 'vitest';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testScheduler } from '../../../tests/support/test-scheduler.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { noteGap } from '../../storage/gap-in-records.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { DueSchedules } from './due-schedules.ts';
import { rearmSchedules } from './rearm-schedules.ts';
import { ScheduleStore } from './schedule-store.ts';

const hourly = { everyMs: hourMs };

test('a reminder comes back on its task while that exists, else in its chat', async () => {
  const { db, clock, timers, remind, woken, chatId } = await testScheduler();
  new TasksRepo(db).insert(sampleTask('task'));
  const once = remind({ at: clock.now() + dayMs, tz: 'Asia/Tokyo' }, { conversationId: chatId, taskId: 'task' });
  remind({ everyMs: 2 * dayMs }, { conversationId: chatId, taskId: 'gone', payload: { note: 'Water' } });
  await timers.pass(2 * dayMs);
  expect(woken[0]).toMatchObject({
    reason: 'schedule',
    taskId: 'task',
    origin: { source: `schedule:${once.id}`, label: 'Reminder' },
    note: 'I am awake again – at Mon 2 Mar 18:00 I set this note for Tue 3 Mar 18:00: Look',
  });
  expect(woken.map(({ conversationId }) => conversationId)).toEqual([undefined, chatId]);
  expect(woken[1]?.note).toBe('I am awake again for my note (every 2d): Water');
});

test('a reminder on a to-do that is closed by then comes back on its quest', async () => {
  const { db, clock, timers, remind, woken } = await testScheduler();
  const repo = new TasksRepo(db);
  for (const [id, more] of Object.entries({
    quest: {},
    closed: { parentId: 'quest', status: 'done' },
    alone: { status: 'done' },
  } as const))
    repo.insert({ ...sampleTask(id), ...more });
  for (const taskId of ['closed', 'alone']) remind({ at: clock.now() + hourMs }, { taskId });
  await timers.pass(hourMs);
  expect(woken.map(({ taskId }) => taskId).sort()).toEqual(['alone', 'quest']);
});

test('the person’s messages wait a minute after a start, a sleep or a clock jump; an agent’s do not', async () => {
  const { clock, timers, host, log, post, posted, agentId } = await testScheduler();
  const payload = { body: 'Good morning', priority: 'important', ultra: true } as const;
  const delays = async (dueInMs: number, befall: () => void) => {
    const at = clock.now() + dueInMs;
    for (const ownerId of [agentId, 'human']) post({ at }, { ownerId, payload });
    befall();
    await timers.pass(hourMs);
    return posted().flatMap(({ meta, createdAt }) => (meta.plannedAt === at ? createdAt - at : []));
  };
  const sleep = () => {
    clock.advance(5000);
    host.emitPower('resume');
  };
  expect(await delays(0, () => {})).toEqual([0, 60_000]);
  expect(await delays(1000, () => {})).toEqual([0, 0]);
  expect(await delays(1000, sleep)).toEqual([4000, 64_000]);
  expect(await delays(1000, () => clock.advance(300_000))).toEqual([300_000, 360_000]);
  clock.advance(-2 * hourMs);
  expect(await delays(61_000, () => {})).toEqual([0, 0]);

  expect(log.entries.filter(({ message }) => message.includes('clock jump'))).toMatchObject([
    { fields: { driftMs: 300_000 } },
  ]);
  expect(
    posted()
      .slice(0, 2)
      .map(({ authorKind, meta }) => [authorKind, meta.ultra]),
  ).toEqual([
    ['agent', undefined],
    ['human', true],
  ]);
  expect(posted()[1]).toMatchObject({ body: 'Good morning', priority: 'important' });
});

test('a chat hears of a planned message without its words, and no more once it is cancelled', async () => {
  const { scheduler, clock, post, chats, chatId } = await testScheduler();
  const { id } = post({ at: clock.now() + hourMs });
  const bodies = () => chats.messages(chatId).map(({ body }) => body);
  expect(bodies()).toEqual(['Scheduled · a message']);
  vi.spyOn(chats, 'removeMessage').mockImplementationOnce(() => {
    throw new Error('The disk is full.');
  });
  expect(() => scheduler.remove(id)).toThrow('The disk is full.');
  expect(scheduler.get(id)).toBeDefined();
  scheduler.remove(id);
  expect(bodies()).toEqual([]);
  post({ everyMs: dayMs });
  expect(bodies()).toEqual(['Scheduled · a message that comes again']);
});

test('after a clock that was a month ahead for an hour, messages, jobs, accounts and what had ended by it go on at once', async () => {
  const { scheduler, clock, timers, post, posted, remind, woken, accounts } = await testScheduler();
  const { id } = accounts.save(anAccount());
  post({ everyMs: dayMs });
  remind({ everyMs: dayMs, until: clock.now() + 10 * dayMs });
  const reminded = () => woken.filter(({ reason }) => reason === 'schedule').length;
  const job = vi.fn();
  scheduler.every(hourMs, clock.now(), job);
  clock.advance(30 * dayMs);
  await timers.pass(hourMs);
  accounts.markLimited(id, clock.now() + hourMs);
  clock.advance(-30 * dayMs);
  expect([posted().length, reminded()]).toEqual([1, 1]);
  await timers.pass(hourMs);
  expect(accounts.require(id).coolingUntil).toBeLessThanOrEqual(clock.now() + minuteMs);
  await timers.pass(3 * dayMs - hourMs);
  // What came days early comes again at its time.
  expect([posted().length, reminded(), job.mock.calls.length > 70]).toEqual([4, 4, true]);
});

test.each([
  ['much is going on', 'busy'],
  ['the app was off when it was put right', 'off'],
])('a daily message that a clock a day ahead has sent at once comes at its time, too, though %s', async (_, how) => {
  const { scheduler, clock, timers, post, posted, wakes, agentId } = await testScheduler();
  const start = clock.now();
  post({ everyMs: dayMs, at: start + 8 * hourMs });
  clock.advance(dayMs);
  await timers.pass(hourMs);
  expect(posted()).toHaveLength(1);
  if (how === 'off') await scheduler.stop();
  clock.advance(-dayMs);
  if (how === 'off') scheduler.start();
  // The timer is armed anew before it could see that.
  else wakes.wake({ wokenBy: ownersWords, agentId, reason: 'manual', dueAt: clock.now() + hourMs });
  await timers.pass(7 * hourMs);
  expect(posted().map(({ createdAt }) => createdAt - start)).toEqual([dayMs + 2 * minuteMs, 8 * hourMs]);
  await timers.pass(dayMs);
  expect(posted()).toHaveLength(3);
});

test('a start with an empty battery, some hours before the clock is right, repeats neither messages nor rings', async () => {
  const { services, scheduler, clock, timers, post, posted, wakes, agentId, chatId } = await testScheduler();
  post({ everyMs: hourMs, catchUp: 'all' });
  await timers.pass(2.5 * hourMs);
  const { tasks } = services;
  const ringedAt = clock.now();
  const { id } = tasks.create({ title: 'Call Max', assigneeKind: 'human', at: ringedAt, createdBy: 'human' });
  tasks.emit(tasks.mutate(id, ({ ledger }) => void Object.assign(ledger, { ringedAt })));
  wakes.wake({
    wokenBy: ownersWords,
    agentId,
    conversationId: chatId,
    reason: 'retry',
    dueAt: clock.now() + 5 * minuteMs,
  });
  await scheduler.stop();
  const byMs = clock.now();
  clock.advance(-byMs);
  scheduler.start();
  await timers.pass(10 * minuteMs);
  expect(wakes.pending()).toBe(0);
  await timers.pass(3 * hourMs);
  clock.advance(byMs);
  await timers.pass(5 * minuteMs);
  expect([posted().length, tasks.get(id)?.ledger.ringedAt]).toEqual([5, ringedAt]);
});

test('a start after the clock was put right plans anew what the wrong one had put off', async () => {
  const { scheduler, clock, timers, remind, woken } = await testScheduler();
  remind({ everyMs: dayMs });
  clock.advance(30 * dayMs);
  await timers.pass(hourMs);
  await scheduler.stop();
  clock.advance(-30 * dayMs);
  scheduler.start();
  await timers.pass(3 * dayMs);
  expect(woken).toHaveLength(4);
});

test('an archived agent neither posts nor is reminded, and goes on when it is restored', async () => {
  const { agents, timers, agentId, post, remind, posted, woken } = await testScheduler();
  agents.create({ name: 'Ben', createdBy: 'human' });
  post(hourly, { ownerId: agentId });
  remind(hourly);
  agents.archive(agentId);
  await timers.pass(3 * hourMs);
  expect([posted(), woken]).toEqual([[], []]);
  agents.restore(agentId);
  await timers.pass(hourMs);
  expect([posted().length, woken.length]).toEqual([1, 1]);
});

test('an agent that the person paused, or stopped with all others, says nothing; a reminder waits for it', async () => {
  const { services, agents, timers, agentId, post, remind, posted, woken } = await testScheduler();
  const reminded = () => woken.flatMap(({ reason, note }) => (reason === 'schedule' ? note : []));
  post(hourly, { ownerId: agentId });
  post({ at: services.clock.now() + hourMs }, { ownerId: agentId, payload: { body: 'We meet at ten' } });
  post(hourly);
  remind(hourly);
  agents.update(agentId, { status: 'paused' });
  await timers.pass(hourMs);
  agents.update(agentId, { status: 'idle' });
  await services.workStop.stop();
  await timers.pass(hourMs);
  expect(posted().map(({ authorId }) => authorId)).toEqual(['human', 'human']);
  expect(reminded()).toEqual([
    expect.stringMatching(/was not sent.*We meet at ten/),
    ...Array(2).fill(expect.stringMatching(/I am awake again/)),
  ]);
  services.workStop.resume();
  await timers.pass(hourMs);
  expect(posted()).toHaveLength(4);
});

test('a message that may have gone out before a backup was restored is not sent again, and its author hears of it', async () => {
  const { services, db, clock, timers, agentId, post, posted, woken } = await testScheduler();
  const notices: string[] = [];
  services.bus.on('notify', ({ title, body }) => notices.push(`${title} ${body}`));
  const at = clock.now() + hourMs;
  for (const ownerId of ['human', agentId]) post({ at }, { ownerId, payload: { body: 'We meet at ten' } });
  noteGap(db, { from: clock.now(), to: at });
  await timers.pass(2 * hourMs);
  expect(posted()).toEqual([]);
  expect(notices).toEqual([expect.stringMatching(/^Not sent: your message.*We meet at ten/)]);
  expect(woken.map(({ note }) => note)).toContainEqual(expect.stringMatching(/may have been sent.*We meet at ten/));
});

test('a person hears of a planned line that a chat no longer takes from them', async () => {
  const { services, clock, timers, post, posted, chats, chatId } = await testScheduler();
  const notices: string[] = [];
  services.bus.on('notify', ({ body = '' }) => notices.push(body));
  const plan = () => post({ at: clock.now() + hourMs }, { ownerId: 'human', payload: { body: 'We meet at ten' } });
  plan();
  chats.setMembers(chatId, { remove: ['human'] }, 'system');
  // A chat of the company that they work for.
  services.kv.set('sync.origin', `conversations/${chatId}`, 'dev_company', clock.now());
  await timers.pass(2 * hourMs);
  plan();
  await services.workStop.remove();
  await timers.pass(2 * hourMs);
  expect(posted()).toEqual([]);
  expect(notices).toEqual([
    'Only members can post in this chat. We meet at ten',
    'This PC was removed from the company. We meet at ten',
  ]);
});

test('a person hears that a planned line went to agents who are archived by then', async () => {
  const { services, agents, clock, timers, post, posted, agentId } = await testScheduler();
  const notices: string[] = [];
  services.bus.on('notify', ({ body = '' }) => notices.push(body));
  const plan = () => post({ at: clock.now() + hourMs }, { ownerId: 'human', payload: { body: 'We meet at ten' } });
  plan();
  await timers.pass(2 * hourMs);
  plan();
  agents.create({ name: 'Ben', createdBy: 'human' });
  agents.archive(agentId);
  const { name } = agents.require(agentId);
  await timers.pass(2 * hourMs);
  expect([posted().length, notices]).toEqual([2, [`${name} is archived. We meet at ten`]]);
});

test('replays at most fifty times and remembers the last thirty', async () => {
  const { scheduler, clock, db, remind } = await testScheduler();
  const { id, nextAt } = remind({ ...hourly, catchUp: 'all' });
  clock.advance(60 * hourMs);
  scheduler.tick('manual');
  const { runs, recentRuns } = scheduler.get(id)!;
  expect([runs, db.get('SELECT COUNT(*) AS n FROM schedule_runs')]).toEqual([50, { n: 30 }]);
  expect(recentRuns?.[0]).toMatchObject({ plannedAt: nextAt! + 50 * hourMs, reason: 'Catch-up limit reached' });
  scheduler.remove(id);
  expect(db.all('SELECT * FROM schedule_runs')).toEqual([]);
});

test('what goes wrong with one schedule is written down and spares the others', async () => {
  const { scheduler, timers, db, chats, log, chatId, post, remind } = await testScheduler();

  const schedules = [
    post(hourly),
    post(hourly, { conversationId: 'ch_gone0001' }),
    post(hourly, { ownerId: 'ag_stranger' }),
    remind(hourly),
    remind(hourly),
    remind(hourly),
  ];
  const [sentElsewhere, , , broken, persons] = schedules;
  const meta = { scheduleId: sentElsewhere!.id, plannedAt: sentElsewhere!.nextAt };
  chats.send({ conversationId: chatId, authorId: 'human', body: 'Hello', meta });
  db.run('UPDATE schedules SET spec = ? WHERE id = ?', ['{"cron":"never"}', broken!.id]);
  db.run("UPDATE schedules SET owner_id = 'human' WHERE id = ?", [persons!.id]);
  log.entries.length = 0;

  await timers.pass(hourMs);
  const outcomes = schedules.map(({ id }) => scheduler.get(id)!);
  expect(outcomes.map(({ active, recentRuns }) => [active, recentRuns?.[0]?.status, recentRuns?.[0]?.reason])).toEqual([
    [true, 'skipped', 'Already sent on another PC'],
    [false, 'skipped', 'chat removed'],
    [true, 'failed', 'Could not send the message'],
    [false, 'failed', 'Invalid schedule rule'],
    [false, 'skipped', 'reminders belong to agents'],
    [true, 'wake-queued', undefined],
  ]);
  expect(log.problems()).toEqual(['schedule fire failed', 'schedule fire failed']);
});

test('a message that goes out so many times does so no more often when PCs take turns at it', async () => {
  const { scheduler, timers, chats, chatId, db, post, posted } = await testScheduler();
  const { id, nextAt = 0 } = post({ ...hourly, maxRuns: 4 });
  await timers.pass(hourMs);
  expect(posted()).toHaveLength(1);
  for (const hours of [1, 2]) {
    const meta = { via: 'schedule', scheduleId: id, plannedAt: nextAt + hours * hourMs } as const;
    chats.send({ conversationId: chatId, authorId: 'human', body: 'From another PC', meta });
  }
  db.run('UPDATE schedules SET next_at = ? WHERE id = ?', [nextAt + 3 * hourMs, id]);
  await timers.pass(9 * hourMs);
  expect(posted()).toHaveLength(4);
  expect(scheduler.get(id)).toMatchObject({ active: false, runs: 4 });
});

test('a planned time that cannot be written is tried again in a while, not lost and not in a spin', async () => {
  const { timers, db, log, remind, woken } = await testScheduler();
  remind(hourly);
  const full = ['UPDATE ON schedules', 'INSERT ON kv'];
  for (const [n, write] of full.entries())
    db.exec(`CREATE TRIGGER full${n} BEFORE ${write} BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  await timers.pass(hourMs + 12_000);
  for (const n of full.keys()) db.exec(`DROP TRIGGER full${n}`);
  await timers.pass(minuteMs);
  const failures = log.problems().filter((problem) => problem === 'schedule fire failed');
  expect([failures.length, woken.length]).toEqual([3, 1]);
});

test('of two passes that read the same planned time, one carries it out', async () => {
  const { services, scheduler, clock, db, remind } = await testScheduler();
  const { id } = remind(hourly);
  clock.advance(hourMs);
  const store = new ScheduleStore(db);
  vi.spyOn(store, 'due').mockReturnValue(store.due(clock.now()));
  scheduler.tick('manual');
  new DueSchedules(services, store, { graceMs: 0, maxCatchUp: 1 }).fireDue(clock.now(), 'all');
  expect(scheduler.get(id)).toMatchObject({ runs: 1, recentRuns: [{ status: 'wake-queued' }] });
});

test('announces due wakes in one call, later ones at their time, and at a start those left over', async () => {
  const { scheduler, wakes, clock, timers } = await testScheduler();
  const calls: string[][] = [];
  scheduler.onDueWakes((agentIds) => calls.push(agentIds));
  for (const agentId of ['b', 'a', 'b']) wakes.wake({ wokenBy: ownersWords, agentId, reason: 'manual' });
  wakes.wake({ wokenBy: ownersWords, agentId: 'c', reason: 'retry', dueAt: clock.now() + 500 });
  await timers.pass(499);
  expect(calls).toEqual([['b', 'a']]);
  await timers.pass(1);

  await scheduler.stop();
  wakes.wake({ wokenBy: ownersWords, agentId: 'd', reason: 'manual' });
  await timers.pass(1000);
  expect([calls.length, timers.pending.size]).toEqual([2, 0]);
  scheduler.start();
  await timers.pass(0);
  expect(calls).toEqual([['b', 'a'], ['c'], ['d']]);
});

test('a job never overlaps itself, counts from the end of its run and outlives a failure', async () => {
  const { scheduler, clock, timers, log } = await testScheduler({}, 0);
  const starts: number[] = [];
  const remove = scheduler.every(100, 0, () => {
    starts.push(clock.now());
    return new Promise((_, reject) => timers.set(() => reject(new Error('Broken.')), 250));
  });
  await timers.pass(700);
  remove();
  await timers.pass(1000);
  expect([starts, log.problems()[0]]).toEqual([[100, 450], 'scheduler: job failed']);
});

test('refuses what cannot be scheduled, and an agent’s schedule beyond its limit', async () => {
  const { scheduler, post, remind, clock } = await testScheduler({ maxAgentSchedules: 1 });
  expect(() => remind({ everyMs: 1000 })).toThrow('"everyMs" must be at least 60000 ms.');
  expect(() => post(hourly, { conversationId: undefined })).toThrow('is posted in a chat');
  expect(() => remind(hourly, { ownerId: 'human' })).toThrow('Reminders belong to agents');
  expect(remind({ ...hourly, until: clock.now() }, { title: ' ' })).toMatchObject({ active: false, title: 'reminder' });

  const first = remind(hourly);
  expect(() => remind(hourly)).toThrow('Too many active schedules for this agent.');
  scheduler.update(first.id, { active: false });
  for (const create of [remind, post, post]) expect(create(hourly).active).toBe(true);
});

test('only schedules whose owner runs on this PC keep a planned time, and none is replayed', async () => {
  const { services, timers, agentId, remind, post, woken, posted } = await testScheduler();
  remind(hourly);
  post(hourly);
  const laptop = services.pcs.store.upsert(testDevice('a-laptop', { status: 'online' }));
  services.agents.update(agentId, { deviceId: laptop.id });
  rearmSchedules(services);
  await timers.pass(2.5 * hourMs);
  expect([woken, posted()]).toEqual([[], []]);

  services.agents.update(agentId, { deviceId: null });
  services.pcs.store.seen(laptop.id, 'offline', 1);
  rearmSchedules(services);
  await timers.pass(2.5 * hourMs);
  expect([woken.filter(({ reason }) => reason === 'schedule').length, posted().length]).toEqual([3, 3]);
});
