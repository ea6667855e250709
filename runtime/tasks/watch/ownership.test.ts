import { expect, test, vi } from 'vitest';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import type { TaskTurnEnd } from './after-turn.ts';
import { watchedCompany } from './watched-company.test-support.ts';

test('stuck work reaches the manager after a day and the next one after three, and a move starts the count again', async () => {
  const { s, timers, add, takeWakes, mara, ben } = await watchedCompany();
  const kim = s.org.create({ name: 'Kim', managerId: ben, createdBy: 'human' }).id;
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
  expect(s.ownership.escalate()).toBe(0);

  s.tasks.update(id, { fact: 'The card was refused.' }, kim);
  expect(s.ownership.escalate()).toBe(0);
  s.clock.advance(4 * dayMs);
  expect(s.ownership.escalate()).toBe(2);
  expect(s.log.problems()).toEqual([]);
});

test('work that has a reason to rest is not stuck', async () => {
  const { s, add, takeWakes, mara, ben, theo } = await watchedCompany();
  const later = s.clock.now() + 9 * dayMs;
  const his = (title: string, more = {}) => add(title, { assigneeId: ben, ...more });
  his('Planned', { at: later });
  his('Waits until later', { waitingOn: { on: 'outside', why: 'Post', until: later } });
  his('Behind', { dependsOn: [add('Nobody above the owner', { assigneeId: theo })] });
  s.tasks.pause(his('Paused'), 'human');
  const step = add('Step', { parentId: his('Quest whose step moves', { kind: 'quest' }) });
  const running = his('Running');
  vi.spyOn(s.tasks, 'isRunning').mockImplementation((id) => id === running);
  const waiting = his('Asked', { waitingOn: { on: 'who', who: 'human', why: 'Which colour?' } });

  s.clock.advance(2 * dayMs);
  s.tasks.update(step, { notes: 'Half done' }, 'human');
  s.ownership.escalate();
  expect(takeWakes(mara, 'Stuck')).toMatchObject([
    { taskId: waiting, note: expect.stringContaining('Next step: waiting – Which colour?') },
  ]);
});

test('a flood of stuck work is reported over several passes, all of it', async () => {
  const { s, ben } = await watchedCompany();
  s.db.tx(() => {
    for (let n = 0; n < 250; n++) s.tasks.repo.insert(sampleTask(`task_${n}`, { assigneeId: ben }));
  });
  expect([1, 2, 3].map(() => s.ownership.escalate())).toEqual([200, 50, 0]);
});

test('ownerless work is placed once, and the hourly pass finds what no event told of', async () => {
  const { s, timers, mara, ben } = await watchedCompany();
  const decide = vi.fn(async () => ({ choice: 'Ben', by: 'test', confidence: 1, outcome: 'choice' as const }));
  s.decisions = { available: () => true, decide };
  const { id } = s.tasks.create({ title: 'Book a room', createdBy: 'human', assigneeKind: 'team' });
  s.tasks.emitStored(id, id);
  expect(await s.tasks.placed(id)).toMatchObject({ assigneeId: ben });
  expect(decide).toHaveBeenCalledOnce();

  s.org.archive(ben);
  s.decisions.available = () => false;
  s.tasks.repo.insert(sampleTask('task_nobodys', { assigneeKind: 'team' }));
  s.tasks.repo.insert(sampleTask('task_left', { assigneeId: ben }));
  await timers.pass(hourMs);
  expect(['task_nobodys', 'task_left'].map((left) => s.tasks.get(left)?.assigneeId)).toEqual([mara, mara]);
  expect(s.log.problems()).toEqual([]);
});

test('work of an archived agent that nobody can take is put before the person once', async () => {
  const { s, timers, add, heard } = await watchedCompany();
  const [last, ...others] = s.org.list().map(({ id }) => id);
  for (const id of others) s.org.archive(id);
  for (const title of ['One', 'Two', 'Three']) add(title, { assigneeId: last });
  const notices = heard('notify');
  s.db.run('UPDATE agents SET archived_at = 1');
  s.tasks.emitStored(s.tasks.list()[0]?.id);
  await timers.pass(2 * hourMs);
  expect(notices.map(({ title }) => title).sort()).toEqual(['One', 'Three', 'Two']);
});

test.each<[TaskTurnEnd['outcome'], boolean, object, string[]]>([
  ['stopped', true, { status: 'waiting', waitingOn: { on: 'paused', who: 'human' } }, []],
  ['done', true, { status: 'open', rev: 1, ledger: { movedAt: Date.UTC(2026, 2, 2, 9, 1) } }, []],
  ['failed', false, { rev: 0 }, []],
  ['interrupted', false, { rev: 0 }, ['My last turn on "Report" was interrupted. I continue where I stopped.']],
])('after a turn that ended as %s', async (outcome, progressed, task, notes) => {
  const { s, add, takeWakes, ben, mara } = await watchedCompany();
  const taskId = add('Report', { assigneeId: ben });
  s.clock.advance(minuteMs);
  s.ownership.afterTurn({ agentId: mara, taskId, runId: 'run_1', outcome, progressed });
  expect(s.tasks.get(taskId)?.rev).toBe(0);
  s.ownership.afterTurn({ agentId: ben, taskId, runId: 'run_2', outcome, progressed });
  expect(s.tasks.get(taskId)).toMatchObject(task);
  expect(takeWakes(ben).map(({ note }) => note)).toEqual(notes);
});

test('a start takes up the tasks and chats that were cut off, and shows the asks that have no line', async () => {
  const { s, add, takeWakes, chat, ben, ida } = await watchedCompany();
  const [open, paused] = [add('Report', { assigneeId: ben }), add('Paused', { assigneeId: ben })];
  s.tasks.pause(paused, 'human');
  const conversationId = chat([ida]);
  const widget = { type: 'confirm', instructions: 'Sign it' };
  const ask = add('Sign', { createdBy: ben, widget });
  const approval = s.tasks.create({ title: 'Allow', createdBy: ben, widget }, { clientId: 'apr:1' }).id;
  for (const about of [{ taskId: open }, { taskId: open }, { taskId: paused }, { agentId: ida, conversationId }]) {
    s.runs.start({ agentId: ben, trigger: 'task', ...about });
  }

  expect(s.ownership.recover({ interruptedRuns: s.runs.reconcile().runIds })).toBe(1);
  const cutOff = 'was cut off (the app restarted). I continue where I stopped.';
  expect(takeWakes(ben)).toMatchObject([{ reason: 'retry', taskId: open, note: `My last turn on "Report" ${cutOff}` }]);
  expect(takeWakes(ida)).toMatchObject([{ reason: 'retry', conversationId, note: `My last turn ${cutOff}` }]);
  expect(s.chats.message(s.tasks.require(ask).messageId!)).toMatchObject({ authorId: ben, silent: true });
  expect(s.tasks.get(approval)?.messageId).toBeUndefined();
});

test('the morning pass names the work without a reminder, once a day, also after a restart or a sleep', async () => {
  const { s, timers, add, takeWakes, restart, theo } = await watchedCompany();
  const quest = add('Move the office', { assigneeId: theo, kind: 'quest' });
  add('Order chairs', { assigneeId: theo });
  const planned = add('Has a reminder', { assigneeId: theo });
  s.scheduler.create({ ownerId: theo, kind: 'reminder', title: 'Look', taskId: planned, spec: { everyMs: 9 * dayMs } });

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
  s.clock.advance(dayMs);
  s.host.emitPower('resume');
  await timers.pass(minuteMs);
  expect(takeWakes(theo)).toMatchObject([{ reason: 'schedule', note: expect.stringContaining('Made today') }]);
  s.ownership.stop();
  expect(timers.pending.size).toBe(0);
});
