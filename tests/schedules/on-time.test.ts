import { expect, test } from 'vitest';
import { ScheduleStore } from '../../runtime/tasks/schedules/schedule-store.ts';
import { talk } from '../turns/talk.ts';

const soon = () => Date.now() + 300;

test('a reminder becomes one finished turn, also when the runtime is killed during it and after it', async () => {
  const { runtime, page, agentId, chatId, calling } = await talk();
  const id = 'sch_plants';
  // Only agents' tools make reminders; a new rule revives this ended one.
  runtime.withData((db) =>
    new ScheduleStore(db).insert({
      id,
      ownerId: agentId,
      conversationId: chatId,
      kind: 'reminder',
      title: 'Water the plants [[hang:shell {}]]',
      spec: { at: 0 },
      payload: {},
      active: false,
      runs: 0,
      createdAt: Date.now(),
    }),
  );
  await page.call('schedules.update', { id, spec: { at: soon() } });
  await calling('shell');
  await runtime.stop('SIGKILL');

  const second = await talk({ data: runtime.data });
  await second.runsAre('interrupted', 'done');
  await second.runtime.stop('SIGKILL');

  const third = await talk({ data: runtime.data });
  await third.say('Ping');
  await expect.poll(third.answers).toHaveLength(1);
  await expect.poll(third.working).toEqual([]);
  expect(await third.runs()).toMatchObject([
    { trigger: 'schedule' },
    { trigger: 'schedule', summary: expect.stringContaining('Water the plants') },
    { trigger: 'message' },
  ]);
  expect(await third.page.call('schedules.list')).toMatchObject([
    { active: false, runs: 1, recentRuns: [{ status: 'wake-queued' }] },
  ]);
  expect(third.runtime.problems()).toEqual([]);
});

test('a to-do rings on the page at its time', async () => {
  const { page } = await talk();
  await page.subscribe('system');
  const line = { text: 'Call Max', clientId: 'one', slotAt: soon() };
  const { tasks } = await page.call('tasks.addLine', line);
  await expect.poll(() => page.heard('notify')).toMatchObject([{ title: 'Due: Call Max', taskId: tasks[0]!.id }]);
});
