import { expect, test, vi } from 'vitest';
import { setFields } from '../../../common/columns.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import type { TaskTurnEnd } from './after-turn.ts';
import { watchedCompany } from './watched-company.test-support.ts';

test('stuck work reaches the manager after a day and the next one after three, and a move starts the count again', async () => {
  const { services, timers, add, takeWakes, mara, ben } = await watchedCompany();
  const kim = services.agents.create({ name: 'Kim', managerId: ben, createdBy: 'human' }).id;
  const id = add('Renew the domain', { assigneeId: kim, plan: ['✓ Find the login', 'Pay'] });
  const told = () => [ben, mara].map((manager) => takeWakes(manager, 'Stuck').map(({ note }) => note));

  await timers.pass(23 * hourMs);
  expect(told()).toEqual([[], []]);
  await timers.pass(hourMs);
  expect(told()).toEqual([
    [
      `Stuck for 1 day: To-do "Renew the domain" (${id}), owner Kim, nothing moved since Mon 2 Mar 10:00.
Next step: Pay
Kim reports to me; I help it move – ask, unblock, re-plan, give it to someone else or drop it with a reason – without asking the person for a hand.`,
    ],
    [],
  ]);
  await timers.pass(47 * hourMs);
  expect(told()).toEqual([[], []]);
  await timers.pass(hourMs);
  expect(told()).toEqual([[], [expect.stringMatching(/^Stuck for 3 days.*Kim reports to Ben, who reports to me;/s)]]);
  expect(services.ownership.escalate()).toBe(0);

  services.tasks.update(id, { fact: 'The card was refused.' }, kim);
  expect(services.ownership.escalate()).toBe(0);
  services.clock.advance(4 * dayMs);
  expect(services.ownership.escalate()).toBe(2);
  expect(services.log.problems()).toEqual([]);
});

test('after days off, agents take up their work before their managers hear of it', async () => {
  const { services, timers, add, takeWakes, mara, ben } = await watchedCompany();
  const id = add('Renew the domain', { assigneeId: ben });
  add('Sell the car', { assigneeId: ben });
  services.clock.advance(9 * dayMs);
  services.ownership.recover({ interruptedRuns: [] });
  expect(takeWakes(mara, 'Stuck')).toEqual([]);
  services.tasks.update(id, { fact: 'The card was refused.' }, ben);
  await timers.pass(hourMs);
  expect(takeWakes(mara, 'Stuck')).toMatchObject([{ note: expect.stringContaining('Sell the car') }]);
});

test('managers hear of stuck work on a PC that is never on for an hour', async () => {
  const { services, timers, add, takeWakes, mara, ben, restart } = await watchedCompany();
  add('Sell the car', { assigneeId: ben });
  await timers.pass(20 * minuteMs);
  services.clock.advance(2 * dayMs);
  restart();
  await timers.pass(20 * minuteMs);
  expect(takeWakes(mara, 'Stuck')).toHaveLength(1);
});

test('work that has a reason to rest is not stuck', async () => {
  const { services, add, takeWakes, mara, ben, theo } = await watchedCompany();
  const later = services.clock.now() + 9 * dayMs;
  const his = (title: string, more = {}) => add(title, { assigneeId: ben, ...more });
  his('Planned', { at: later });
  his('Waits until later', { waitingOn: { on: 'outside', why: 'Post', until: later } });
  his('Behind', { dependsOn: [add('Nobody above the owner', { assigneeId: theo })] });
  services.tasks.pause(his('Paused'), 'human');
  const step = add('Step', { parentId: his('Quest whose step moves', { kind: 'quest' }) });
  const stands = his('Quest that stands', { kind: 'quest' });
  const asked = add('Which size?', { parentId: stands, assigneeKind: 'human' });
  const running = his('Running');
  vi.spyOn(services.tasks, 'isRunning').mockImplementation((id) => id === running);
  const waiting = his('Asked', { waitingOn: { on: 'who', who: 'human', why: 'Which colour?' } });

  services.clock.advance(2 * dayMs);
  services.tasks.update(step, { notes: 'Half done' }, 'human');
  services.ownership.escalate();
  expect(takeWakes(mara, 'Stuck')).toMatchObject([
    { taskId: stands, note: expect.stringContaining(`Next step: "Which size?" (${asked}), which the person has`) },
    { taskId: waiting, note: expect.stringContaining('Next step: waiting – Which colour?') },
  ]);
});

test('with nobody above its holder, whoever gave the work hears of it after three days, a person of all at once', async () => {
  const { services, timers, add, takeWakes, heard, theo, ida, ann } = await watchedCompany();
  const asked = { on: 'who', who: 'human', why: 'Which colour?' } as const;
  const party = add('Plan the party', { assigneeId: theo, kind: 'quest' });
  for (const title of ['Book a table', 'Order cake']) add(title, { assigneeId: theo, parentId: party });
  add('Renew the domain', { assigneeId: theo });
  const idas = add('Count the chairs', { assigneeId: theo, createdBy: ida });
  add('Fetch Ann', { assigneeId: theo, createdBy: ann });
  const planned = add('Water the plants', { assigneeId: theo });
  services.scheduler.create({
    ownerId: theo,
    kind: 'reminder',
    title: 'Water',
    taskId: planned,
    spec: { everyMs: 9 * dayMs },
  });
  add('Has asked already', { assigneeId: theo, waitingOn: asked });
  add('Has just come due', { assigneeId: theo, at: services.clock.now() + 3 * dayMs - hourMs });
  const [owner, people] = [heard('notify'), heard('person.notice')];
  await timers.pass(3 * dayMs - hourMs);
  expect([owner, people].flat().filter(({ title }) => /still/.test(title))).toEqual([]);
  await timers.pass(2 * hourMs);
  expect(owner.filter(({ title }) => /still/.test(title))).toMatchObject([
    { kind: 'blocker', title: '2 tasks stand still', body: 'Plan the party · Renew the domain' },
  ]);
  expect(people).toMatchObject([{ personId: ann, title: 'Stands still: Fetch Ann' }]);
  expect(takeWakes(ida, 'Stuck')).toMatchObject([
    { taskId: idas, note: expect.stringContaining('Theo has it from me') },
  ]);
  expect(services.log.problems()).toEqual([]);
});

test('work on a PC that has been away for a day is told of elsewhere, and no second time when that PC is back', async () => {
  const { services, timers, add, takeWakes, mara, ben, restart } = await watchedCompany();
  const { pcs } = services;
  const lastSeenAt = services.clock.now();
  const other = { ...pcs.self()!, id: 'dev_9', fingerprint: 'other', self: false, n: undefined, user: undefined };
  pcs.store.upsert({ ...other, status: 'offline', lastSeenAt });
  const taskId = add('Report', { assigneeId: ben });
  services.db.run("UPDATE agents SET device_id = 'dev_9' WHERE id = ?", [ben]);
  await timers.pass(23 * hourMs);
  expect(takeWakes(mara, 'Stuck')).toEqual([]);
  await timers.pass(2 * hourMs);
  expect(takeWakes(mara, 'Stuck')).toMatchObject([{ taskId }]);

  // As that PC starts, it has yet to hear what was told meanwhile.
  const { tasks } = services;
  const { ledger } = tasks.require(taskId);
  const hasHeard = (told: object) => tasks.emit(tasks.mutate(taskId, (task) => setFields(task, { ledger: told })));
  services.db.run('UPDATE agents SET device_id = NULL WHERE id = ?', [ben]);
  hasHeard({});
  restart();
  hasHeard(ledger);
  await timers.pass(hourMs);
  expect(takeWakes(mara, 'Stuck')).toEqual([]);

  // Neither has one that wakes up.
  hasHeard({});
  services.clock.advance(20 * hourMs);
  await timers.pass(15 * minuteMs);
  hasHeard(ledger);
  await timers.pass(hourMs);
  expect(takeWakes(mara, 'Stuck')).toEqual([]);
  hasHeard({});
  await timers.pass(hourMs);
  expect(takeWakes(mara, 'Stuck')).toMatchObject([{ taskId }]);
});

test('a flood of stuck work is reported over several passes, all of it, and to a person at once', async () => {
  const { services, heard, ben, theo } = await watchedCompany();
  const notices = heard('notify');
  services.db.tx(() => {
    for (let n = 0; n < 250; n++) {
      services.tasks.repo.insert(sampleTask(`task_${n}`, { assigneeId: ben }));
      services.tasks.repo.insert(sampleTask(`top_${n}`, { assigneeId: theo, createdBy: 'human' }));
    }
  });
  expect([1, 2, 3, 4].map(() => services.ownership.escalate())).toEqual([200, 50, 0, 0]);
  const next = ['250 tasks stand still'];
  expect(notices.map(({ title }) => title)).toEqual(next);
  // What comes due hour after hour is told of once a day.
  for (let n = 0; n < 6; n++) {
    services.clock.advance(hourMs);
    services.tasks.repo.insert(sampleTask(`late_${n}`, { assigneeId: theo, createdBy: 'human' }));
    services.ownership.escalate();
  }
  expect(notices.map(({ title }) => title)).toEqual(next);
  services.clock.advance(18 * hourMs);
  services.ownership.escalate();
  expect(notices.map(({ title }) => title)).toEqual([...next, '6 tasks stand still']);
});

test('nobody hears twice of the same standstill, also when a to-do goes or others come to stand above its holder', async () => {
  const { services, add, takeWakes, mara, ben, ida } = await watchedCompany();
  const told = () => [mara, ida].map((id) => takeWakes(id, 'Stuck').length);
  const quest = add('Move the office', { assigneeId: ben, kind: 'quest' });
  services.clock.advance(hourMs);
  const step = add('Order chairs', { assigneeKind: 'human', parentId: quest });
  services.clock.advance(dayMs);
  services.ownership.escalate();
  expect(told()).toEqual([1, 0]);
  services.tasks.remove(step, 'human');
  services.ownership.escalate();
  expect(told()).toEqual([0, 0]);
  services.agents.update(ben, { managerId: ida });
  services.clock.advance(2 * dayMs);
  services.ownership.escalate();
  expect(told()).toEqual([0, 1]);
});

test('ownerless work is placed once, and the hourly pass finds what no event told of', async () => {
  const { services, timers, mara, ben } = await watchedCompany();
  const decide = vi.fn(async () => ({ choice: 'Ben', by: 'test', confidence: 1, outcome: 'choice' as const }));
  Object.assign(services.decisions, { available: () => true, decide });
  const { id } = services.tasks.create({ title: 'Book a room', createdBy: 'human', assigneeKind: 'team' });
  services.tasks.emitStored(id, id);
  expect(await services.tasks.placed(id)).toMatchObject({ assigneeId: ben });
  expect(decide).toHaveBeenCalledOnce();

  services.agents.archive(ben);
  services.decisions.available = () => false;
  services.tasks.repo.insert(sampleTask('task_nobodys', { assigneeKind: 'team' }));
  services.tasks.repo.insert(sampleTask('task_left', { assigneeId: ben }));
  await timers.pass(hourMs);
  expect(['task_nobodys', 'task_left'].map((left) => services.tasks.get(left)?.assigneeId)).toEqual([mara, mara]);
  expect(services.log.problems()).toEqual([]);
});

test('ownerless work that another PC was to place is placed here as soon as that PC goes away', async () => {
  const { services, mara } = await watchedCompany();
  const { pcs } = services;
  const other = { ...pcs.self()!, id: 'dev_0', fingerprint: 'other', self: false, n: undefined, user: undefined };
  pcs.store.upsert({ ...other, status: 'online' });
  const { id } = services.tasks.create({ title: 'Book a room', createdBy: 'human', assigneeKind: 'team' });
  await services.ownership.place(id);
  expect(services.tasks.get(id)?.assigneeKind).toBe('team');
  pcs.store.upsert({ ...other, status: 'offline' });
  pcs.emit('dev_0');
  await expect.poll(() => services.tasks.get(id)?.assigneeId).toBe(mara);
});

test('whoever gave work that stands still hears of it by day, where they live', async () => {
  const { services, timers, add, heard, theo, ann } = await watchedCompany();
  addLinkedPc(services.db, 'anns', { personId: ann, caps: { zone: 'America/New_York' } });
  add('Fetch Ann', { assigneeId: theo, createdBy: ann });
  add('Renew the domain', { assigneeId: theo, createdBy: 'human' });
  const [owner, people] = [heard('notify'), heard('person.notice')];
  const told = () => [owner, people].map((all) => all.flatMap(({ title }) => (/still/.test(title) ? title : [])));
  await timers.pass(3 * dayMs);
  expect(told()).toEqual([['Stands still: Renew the domain'], []]);
  await timers.pass(5 * hourMs);
  expect(told()).toEqual([['Stands still: Renew the domain'], ['Stands still: Fetch Ann']]);
});

test('work of an archived agent that nobody can take is put before the person once', async () => {
  const { services, timers, add, heard } = await watchedCompany();
  const [last, ...others] = services.agents.list().map(({ id }) => id);
  for (const id of others) services.agents.archive(id);
  for (const title of ['One', 'Two', 'Three']) add(title, { assigneeId: last });
  const notices = heard('notify');
  services.db.run('UPDATE agents SET archived_at = 1');
  services.tasks.emitStored(services.tasks.list()[0]?.id);
  await timers.pass(2 * hourMs);
  expect(notices.map(({ title }) => title).sort()).toEqual(['One', 'Three', 'Two']);
});

test.each<[TaskTurnEnd['outcome'], boolean, object, string[]]>([
  ['stopped', true, { status: 'waiting', waitingOn: { on: 'paused', who: 'human' } }, []],
  ['done', true, { status: 'open', rev: 1, ledger: { movedAt: Date.UTC(2026, 2, 2, 9, 1) } }, []],
  ['failed', false, { rev: 0 }, []],
  ['interrupted', false, { rev: 0 }, ['My last turn on "Report" was interrupted. I continue where I stopped.']],
])('after a turn that ended as %s', async (outcome, progressed, task, notes) => {
  const { services, add, takeWakes, ben, mara } = await watchedCompany();
  const taskId = add('Report', { assigneeId: ben });
  services.clock.advance(minuteMs);
  services.ownership.afterTurn({ agentId: mara, taskId, runId: 'run_1', outcome, progressed });
  expect(services.tasks.get(taskId)?.rev).toBe(0);
  services.ownership.afterTurn({ agentId: ben, taskId, runId: 'run_2', outcome, progressed });
  expect(services.tasks.get(taskId)).toMatchObject(task);
  expect(takeWakes(ben).map(({ note }) => note)).toEqual(notes);
});

test('a start takes up the tasks and chats that were cut off, and shows the asks that have no line', async () => {
  const { services, add, takeWakes, chat, ben, ida } = await watchedCompany();
  const [open, paused] = [add('Report', { assigneeId: ben }), add('Paused', { assigneeId: ben })];
  services.tasks.pause(paused, 'human');
  const conversationId = chat([ida]);
  const widget = { type: 'confirm', instructions: 'Sign it' };
  const ask = add('Sign', { createdBy: ben, widget });
  const approval = services.tasks.create({ title: 'Allow', createdBy: ben, widget }, { clientId: 'apr:1' }).id;
  for (const about of [{ taskId: open }, { taskId: open }, { taskId: paused }, { agentId: ida, conversationId }]) {
    services.runs.start({ agentId: ben, trigger: 'task', ...about });
  }

  expect(services.ownership.recover({ interruptedRuns: services.runs.reconcile().runIds })).toBe(1);
  const cutOff = 'was cut off (the app restarted). I continue where I stopped.';
  expect(takeWakes(ben)).toMatchObject([{ reason: 'retry', taskId: open, note: `My last turn on "Report" ${cutOff}` }]);
  expect(takeWakes(ida)).toMatchObject([{ reason: 'retry', conversationId, note: `My last turn ${cutOff}` }]);
  expect(services.chats.message(services.tasks.require(ask).messageId!)).toMatchObject({ authorId: ben, silent: true });
  expect(services.tasks.get(approval)?.messageId).toBeUndefined();
});

test('the morning pass names the work without a reminder, once a day, also after a restart or a sleep', async () => {
  const { services, timers, add, takeWakes, restart, theo } = await watchedCompany();
  const quest = add('Move the office', { assigneeId: theo, kind: 'quest' });
  add('Order chairs', { assigneeId: theo });
  const planned = add('Has a reminder', { assigneeId: theo });
  services.scheduler.create({
    ownerId: theo,
    kind: 'reminder',
    title: 'Look',
    taskId: planned,
    spec: { everyMs: 9 * dayMs },
  });

  await timers.pass(21 * hourMs - minuteMs);
  add('Made today', { assigneeId: theo });
  expect(takeWakes(theo)).toEqual([]);
  await timers.pass(minuteMs);
  const [wake, ...more] = takeWakes(theo);
  expect(more).toEqual([]);
  expect(wake!.note).toMatch(`These quests of mine have no next note:\n\nMove the office · ${quest}`);
  expect(wake!.note).toMatch('\n\nThese to-dos of mine have no quest and no next note:\n\nOrder chairs');
  expect(wake!.note).not.toMatch(/Has a reminder|Made today/);

  restart();
  await timers.pass(hourMs);
  expect(takeWakes(theo)).toEqual([]);
  services.clock.advance(dayMs);
  services.host.emitPower('resume');
  await timers.pass(minuteMs);
  expect(takeWakes(theo)).toMatchObject([{ reason: 'schedule', note: expect.stringContaining('Made today') }]);
  services.ownership.stop();
  expect(timers.pending.size).toBe(0);
});

test('work on which nothing changes is brought up once, then when it changes and when its day comes', async () => {
  const { services, timers, add, takeWakes, theo } = await watchedCompany();
  const chairs = add('Order chairs', { assigneeId: theo });
  add('Pay the rent', { assigneeId: theo, at: services.clock.now() + 4 * dayMs });
  const brought: string[] = [];
  for (let day = 1; day <= 9; day++) {
    await timers.pass(dayMs);
    if (day === 6) services.tasks.update(chairs, { notes: 'The red ones' }, 'human');
    const notes = takeWakes(theo, 'These').map(({ note = '' }) => note);
    brought.push(
      ...notes.flatMap((note) => note.match(/Order chairs|Pay the rent/g)?.map((title) => `${day} ${title}`) ?? []),
    );
  }
  expect(brought).toEqual(['1 Order chairs', '1 Pay the rent', '4 Pay the rent', '7 Order chairs']);
});

test('work on which an agent only makes notes is brought up no more, and the person is told once; a tick goes on with it', async () => {
  const { services, timers, add, takeWakes, heard, theo } = await watchedCompany();
  const [stuck, chapters] = ['Reach the landlord', 'Write the book'].map((title) => add(title, { assigneeId: theo }));
  const notices = heard('notify');
  const brought: string[] = [];
  for (let day = 1; day <= 6; day++) {
    await timers.pass(dayMs);
    const notes = takeWakes(theo, 'These').map(({ note = '' }) => note);
    brought.push(...notes.flatMap((note) => note.match(/Reach|Write/g)?.map((title) => `${day} ${title}`) ?? []));
    services.tasks.update(stuck!, { notes: `Tried ${day} times` }, theo);
    const checklist = Array.from({ length: 9 }, (_, n) => ({ id: `p${n}`, text: `Chapter ${n}`, done: n < day }));
    services.tasks.update(chapters!, { checklist, notes: `Day ${day}` }, theo);
  }
  expect(brought).toEqual(['1 Reach', '1 Write', '2 Write', '3 Write', '4 Write', '5 Write', '6 Write']);
  expect(notices.filter(({ title }) => title === 'Reach the landlord')).toHaveLength(1);
});

test('an agent that waits for an answer of the person is not reported as one that gets no further', async () => {
  const { services, timers, add, heard, ben } = await watchedCompany();
  const own = { assigneeId: ben, createdBy: ben };
  const [asks, rests] = [add('Ship the orders', { ...own, kind: 'quest' }), add('Build the stand', own)];
  add('May I ship the ladle?', { createdBy: ben, parentId: asks, assigneeKind: 'human' });
  const notices = heard('notify');
  for (let day = 1; day <= 6; day++) await timers.pass(dayMs);
  const told = notices.flatMap((notice) =>
    'taskId' in notice && notice.body?.includes('gets no further') ? notice.taskId : [],
  );
  expect(told).toEqual([rests]);
  expect(services.tasks.require(asks).status).toBe('open');
});

test('an agent hired after the morning pass waits for the next one', async () => {
  const { services, timers, add } = await watchedCompany();
  const work = add('Order chairs', { assigneeKind: 'human' });
  await timers.pass(26 * hourMs);
  const { id } = services.agents.create({ name: 'Noon', createdBy: 'human' });
  await services.tasks.give(work, id, 'human');
  const mornings = () => services.wakes.list(id).filter(({ note }) => note?.includes('no next note'));
  await timers.pass(hourMs);
  expect(mornings()).toEqual([]);
  await timers.pass(dayMs);
  expect(mornings()).toHaveLength(1);
});
