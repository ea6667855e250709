import { expect, test } from 'vitest';
import { talk } from './talk.ts';

const hangs = 'Deploy [[hang:shell {}]]';

test('killed during a task’s turn, the work is taken up again once', async () => {
  const { runtime, page, calling } = await talk();
  const { tasks } = await page.call('tasks.addLine', { text: hangs, clientId: 'one' });
  const taskId = tasks[0]!.id;
  await calling('shell');
  await runtime.stop('SIGKILL');

  const again = await talk({ data: runtime.data });
  await again.runsAre('interrupted', 'done');
  // Whatever else was left in the queue is done once nothing works any more.
  await again.say('Ping');
  await expect.poll(again.answers).toHaveLength(1);
  await expect.poll(again.working).toEqual([]);
  const runs = await again.runs();
  expect(runs).toMatchObject([{ taskId }, { taskId }, { conversationId: again.chatId }]);
  const items = await again.page.call('runs.items', { runId: runs[1]!.id });
  expect(JSON.stringify(items)).toContain('was cut off');
  expect(await again.page.call('system.info')).toMatchObject({ notice: { text: expect.stringContaining('1 task') } });
  expect(again.runtime.problems()).toEqual([]);
});

test('the person’s stop pauses the task', async () => {
  const { page, calling, working, agentId } = await talk();
  const { id } = await page.call('tasks.create', { title: hangs, to: agentId });
  await calling('shell');
  await page.call('runs.cancel', { runId: (await working())[0]!.runId });
  await expect.poll(() => page.call('tasks.get', { id })).toMatchObject({ waitingOn: { on: 'paused' } });
});
