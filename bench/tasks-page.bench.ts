import type { Browser } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { sampleTask } from '../tests/support/sample-task.ts';
import { report } from './measure.ts';
import { keepSocket, medianOf } from './page-steps.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

/** All tasks are also sent as events, so that the page holds every one when the clock starts. */
export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const small = await measure(browser, 200);
    const big = await measure(browser, 10_000);
    const labels = {
      first: 'open the tasks page for the first time',
      again: 'open it again',
      work: "an agent's task moves to another section",
      todo: 'a to-do of the person is renamed',
    } as const;
    for (const key of ['first', 'again', 'work', 'todo'] as const)
      report(
        'ms',
        { label: `${labels[key]}, 10,000 tasks`, value: big[key] },
        { label: '200 tasks', value: small[key] },
      );
  } finally {
    await browser.close();
  }
}

const open = `(async () => {
  const start = performance.now();
  location.hash = '#/tasks';
  while (!document.querySelector('.task-row')) await new Promise((next) => setTimeout(next));
  document.body.offsetHeight;
  return performance.now() - start;
})()`;

function measure(browser: Browser, size: number) {
  return withFolder(async (data) => {
    const tasks = await withServices(data, ({ db, agents, tasks }) => {
      const agentIds = Array.from(
        { length: size / 50 },
        (_, n) => agents.create({ name: `Agent ${n}`, createdBy: 'human' }).id,
      );
      // Every fifth is the person's, and the others are the agents' own work.
      const all = Array.from({ length: size }, (_, n) => {
        const agent = n % 5 === 0 ? undefined : agentIds[n % agentIds.length];
        return sampleTask(`task_${n}`, { assigneeId: agent, createdBy: agent ?? 'human', createdAt: Date.now() - n });
      });
      db.tx(() => {
        for (const task of all) tasks.repo.insert(task);
      });
      return all;
    });
    return withRuntimeOn(data, async (runtime) => {
      await runtime.call('settings.update', { onboarding: { step: 'done' } });
      await runtime.call('work.stop');
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, serviceWorkers: 'block' });
      await page.addInitScript(keepSocket);
      await page.goto(`${runtime.url}/#/settings/security?token=${runtime.token}`);
      await page.locator('.setting').first().waitFor();
      await page.evaluate(`window.tasks = ${JSON.stringify(tasks)};
        window.change = (n, fields) => socket.onmessage({ data: JSON.stringify({ event: 'task.upserted', data: { ...tasks[n], ...fields, rev: ++tasks[n].rev } }) });
        tasks.forEach((_, n) => change(n))`);
      const first = await page.evaluate<number>(open);
      await page.evaluate(`location.hash = '#/settings/security'`);
      await page.locator('.setting').first().waitFor();
      const again = await page.evaluate<number>(open);
      const work = await medianOf(page, `await change(1, { status: n % 2 ? 'open' : 'waiting' })`);
      const todo = await medianOf(page, `await change(${size - 5}, { title: 'Call ' + n })`);
      await page.close();
      return { first, again, work, todo };
    });
  });
}
