import { expect, test } from 'vitest';
import { dayMs } from '../../common/time/durations.ts';
import { localDate } from '../../common/time/local-time.ts';
import { gate } from '../../fakes/model-server/steps.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';
import { finger, keys } from './hands.ts';

test.each([keys, finger])(
  'by $by, a turn is read step by step in the live bar and the log, and stopped',
  async (hand) => {
    const { page, model, say, open, region, button, name, agentId, chatId, runsAre } = await openAgentPages(
      hand.screen,
    );
    await hand.press(button('Show work'));
    await region('Activity log').getByText('Nothing yet.').waitFor();
    await page.getByText('Not working right now.').waitFor();

    const second = gate();
    model.reply(
      [{ reasoning: 'Which folder first' }, { tool: 'files.list' }],
      [second, { tool: 'files.read', args: { path: 'absent.txt' } }],
      [{ hang: true }],
    );
    await say('Look around.');
    await region('Activity log')
      .getByRole('button', { name: /^Thought · Which folder first/ })
      .waitFor();

    await open(`/chat/${chatId}`);
    await hand.press(button(`Open what ${name} does`));
    await region(`What ${name} did`)
      .getByRole('button', { name: /^Listed/ })
      .waitFor();
    second.open();
    await region(`What ${name} did`).getByRole('button', { name: 'Failed Read absent.txt' }).waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    if (hand === finger) expect(await smallTouchTargets(page)).toEqual([]);

    await hand.press(
      page.getByRole('status', { name: 'Working now' }).getByRole('button', { name: new RegExp(`^${name} · `) }),
    );
    expect(page.url()).toContain(`/team/${agentId}/work`);
    await hand.press(region('Activity log').getByRole('button', { name: 'Failed Read absent.txt' }));
    await page.getByText('"path": "absent.txt"').waitFor();
    expect(await seriousProblems(page)).toEqual([]);

    await hand.press(region('Now').getByRole('button', { name: `Stop ${name}` }));
    await runsAre('interrupted');
    await region('Activity log')
      .getByText(/^Stopped · /)
      .waitFor();
    await page.getByText(/^Last run ended/).waitFor();
  },
);

test('the log says why it failed, and loses no step that overtook its answer', async () => {
  const { page, link, open, region, agentId } = await openAgentPages();
  link.refuse = ({ method }) =>
    method === 'agents.log' ? { code: 'internal', message: 'The disk is full.' } : undefined;
  await open(`/team/${agentId}/work`);
  await region('Activity log').getByText('The disk is full.').waitFor();
  await open(`/team/${agentId}`);
  await region('From you').waitFor();

  const answer = gate();
  link.refuse = async ({ method }) => void (method === 'agents.log' && (await answer.wait));
  await open(`/team/${agentId}/work`);
  await region('Activity log').getByRole('status', { name: 'Loading' }).waitFor();
  await expect.poll(() => link.sent('agents.log')).toHaveLength(2);
  link.push('run.upserted', { id: 'r', agentId, trigger: 'message', status: 'running', startedAt: Date.now() });
  const steps = [{ text: 'Ask', status: 'done' }, 'Book', 'Pay'];
  link.push('run.item', { id: 'i', runId: 'r', seq: 1, kind: 'plan', data: { steps }, effectStatus: 'none' });
  answer.open();
  await page.getByRole('button', { name: 'Plan · 1 of 3 done' }).waitFor();
  const data = { args: { command: `echo ${'a'.repeat(3000)} && rm notes.txt` } };
  link.push('run.item', { id: 'c', runId: 'r', seq: 2, kind: 'tool_call', name: 'shell', data, effectStatus: 'none' });
  await page.getByRole('button', { name: /Running echo/ }).click();
  await page.getByRole('button', { name: 'Show all' }).click();
  await page.locator('pre', { hasText: 'rm notes.txt' }).waitFor();
  const error = 'The model gave no answer.';
  link.push('run.item', { id: 'e', runId: 'r', seq: 3, kind: 'error', data: { message: error }, effectStatus: 'none' });
  link.push('run.upserted', { id: 'r', agentId, trigger: 'message', status: 'failed', startedAt: Date.now(), error });
  await region('Activity log')
    .getByText(/^Failed/)
    .waitFor();
  expect(await region('Activity log').getByText(error).count()).toBe(1);

  await open('/team/9.9.9/work');
  await page.getByText('This agent no longer exists.').waitFor();
});

test('earlier activity stays on screen when the link comes back', async () => {
  const { link, open, region, button, agentId } = await openAgentPages();
  const log = (...names: string[]) => ({
    runs: names.map((id) => ({ id, agentId, trigger: 'message', status: 'done', startedAt: Number(id.at(-1)) })),
    items: names.map((name) => ({ id: name, runId: name, seq: 1, kind: 'note', name, data: {}, effectStatus: 'none' })),
  });
  const answers = [{ ...log('Turn 2'), before: 2 }, log('Turn 1')];
  link.answer = ({ method }) => (method === 'agents.log' ? answers.shift() : undefined);
  const turn = (name: string) => region('Activity log').getByText(name);
  await open(`/team/${agentId}/work`);
  await button('Show earlier').click();
  await turn('Turn 1').waitFor();
  // The new link is lost, too, before the answer.
  link.refuse = ({ method }) => (method === 'agents.log' ? { code: 'unavailable', message: 'Lost.' } : undefined);
  await link.cut();
  link.mend();
  await expect.poll(() => link.sent('agents.log')).toHaveLength(3);
  link.refuse = () => undefined;
  answers.push({ ...log('Turn 2', 'Turn 3'), before: 2 });
  await link.cut();
  link.mend();
  await turn('Turn 3').waitFor();
  expect(await turn('Turn 1').count()).toBe(1);
});

test('the log follows a turn only while the reader is at its bottom', async () => {
  const { page, link, model, say, open, button, agentId, runs, runsAre } = await openAgentPages();
  model.reply([{ hang: true }]);
  await say('Work.');
  await runsAre('running');
  const runId = (await runs())[0]!.id;
  await open(`/team/${agentId}/work`);
  await button('Stop').waitFor();
  let seq = 100;
  const step = (n: number) => page.getByText(`Step ${n}`, { exact: true });
  const addUpTo = async (last: number) => {
    while (seq++ < last)
      link.push('run.item', {
        id: `i${seq}`,
        runId,
        seq,
        kind: 'note',
        name: `Step ${seq}`,
        data: {},
        effectStatus: 'none',
      });
    seq = last;
    await step(last).waitFor();
  };
  const inView = async (n: number) => (await step(n).boundingBox())!.y < 800;

  await addUpTo(220);
  await button('Jump to now').waitFor();
  expect(await inView(220)).toBe(false);
  await button('Jump to now').click();
  await addUpTo(240);
  await expect.poll(() => inView(240)).toBe(true);
  await page.mouse.wheel(0, -200);
  await button('Jump to now').waitFor();
  await addUpTo(260);
  expect(await inView(260)).toBe(false);
});

test('a long log first draws the steps near the screen, and the others once there is time', async () => {
  const { page, runtime, model, say, open, region, agentId, runs, runsAre } = await openAgentPages();
  model.reply('Done.');
  await say('Work.');
  await runsAre('done');
  const runId = (await runs())[0]!.id;
  runtime.withData((db) =>
    db.run(
      `WITH RECURSIVE step(seq) AS (SELECT 101 UNION ALL SELECT seq + 1 FROM step WHERE seq < 700)
       INSERT INTO run_items (id, run_id, seq, kind, name, data, effect_status, created_at)
       SELECT 'i' || seq, ?, seq, 'note', 'Step ' || seq, '{}', 'none', 1 FROM step`,
      [runId],
    ),
  );
  // The browser has no time until the test says so.
  await page.evaluate(() => {
    window.requestIdleCallback = (draw) => {
      addEventListener('spare-time', () => draw({ didTimeout: false, timeRemaining: () => 9 }));
      return 0;
    };
  });
  const step = (n: number) => region('Activity log').getByText(`Step ${n}`, { exact: true });
  await open(`/team/${agentId}/work`);
  await step(101).waitFor();
  expect(await step(400).count()).toBe(0);
  await step(700).scrollIntoViewIfNeeded();
  await page.mouse.move(700, 400);
  await page.mouse.wheel(0, -1500);
  await step(640).waitFor();
  expect(await step(400).count()).toBe(0);

  // The browser's own search finds only what is drawn.
  await page.evaluate(() => dispatchEvent(new Event('spare-time')));
  await step(400).waitFor({ state: 'attached' });
});

test('whoever archives an agent reads who takes over what it has planned', async () => {
  const { page, model, say, answers, runtime, open, name, agentId } = await openAgentPages();
  const { id: ada } = await runtime.call('agents.create', { name: 'Ada', template: 'manager' });
  const remind = (text: string) => ({ tool: 'tasks.remind', args: { text, repeat: { every: '1d' } } });
  model.reply([remind('Tell you the weather'), remind('Water the plants')], 'I will.');
  await say('Tell me the weather each day, and water the plants.');
  await expect.poll(answers).toHaveLength(1);

  await open(`/tasks?date=${localDate(Date.now() + dayMs, undefined)}`);
  await page.getByRole('button', { name: 'Tell you the weather' }).first().click();
  await page
    .getByText(/^Next runs: /)
    .first()
    .waitFor();
  await open(`/team/${agentId}`);
  await page.locator('.title-menu button').click();
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  const dialog = page.getByRole('dialog', { name: `Archive ${name}?` });
  await dialog
    .getByText(
      'Ada takes over its tasks, with its routines and reminders: “Tell you the weather” and “Water the plants”.',
    )
    .waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await dialog.getByRole('button', { name: 'Archive' }).click();
  await expect
    .poll(async () => (await runtime.call('schedules.list')).map(({ ownerId }) => ownerId))
    .toEqual([ada, ada]);
});

test('a task that was paused with all agent work is offered to go on', async () => {
  const { page, runtime, model, button, region, agentId } = await openAgentPages();
  model.reply([{ hang: true }]);
  const { id } = await runtime.call('tasks.create', { title: 'Count the stock', to: agentId });
  await expect.poll(async () => (await runtime.call('tasks.get', { id })).running).toBe(true);
  await runtime.call('work.stop');
  await runtime.call('work.resume');
  await page.getByText('Still paused since the stop: Count the stock').waitFor();
  await button('Show work').click();
  await region('Active tasks').getByText('1 waiting').waitFor();
  expect(await region('Active tasks').getByText('Nothing moved').count()).toBe(0);
  await button('Go on').click();
  await expect.poll(async () => (await runtime.call('tasks.get', { id })).status).toBe('open');
});
