import type { Browser } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report } from './measure.ts';
import { keepSocket, medianOf } from './page-steps.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

/** Each is an event about one agent, while every agent's row is on the page. */
const changes = {
  'an agent is paused or resumed': `tell('agent.upserted', { ...agents[2], status: n % 2 ? 'idle' : 'paused' })`,
  'an agent takes its next step': `tell('agent.activity', { active: [{ agentId: agents[2].id, runId: 'r', startedAt: 1, note: 'Step ' + n }] })`,
  'an agent moves in the tree': `tell('agent.upserted', { ...agents[2], managerId: n % 2 ? undefined : agents[1].id })`,
};

/** From the address to the laid-out tree, with the code and the spaces already there. */
const timeOpening = `(async () => {
  const until = async (shown) => { while (Boolean(document.querySelector('.team-row')) !== shown) await new Promise((go) => setTimeout(go)); };
  location.hash = '#/settings';
  await until(false);
  await new Promise((go) => setTimeout(go, 100));
  const start = performance.now();
  location.hash = '#/team';
  await until(true);
  document.body.offsetHeight;
  return performance.now() - start;
})()`;

export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const small = await measure(browser, 8);
    for (const [what, value] of await measure(browser, 200))
      report('ms', { label: `${what}, 200 agents`, value }, { label: '8 agents', value: small.get(what)! });
  } finally {
    await browser.close();
  }
}

function measure(browser: Browser, size: number): Promise<Map<string, number>> {
  return withFolder(async (data) => {
    await withServices(data, ({ db }) =>
      fillBigCompany(db, { agents: size, chats: size, messages: size * 20, tasks: 0 }),
    );
    return withRuntimeOn(data, async (runtime) => {
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, serviceWorkers: 'block' });
      await page.addInitScript(keepSocket);
      await page.goto(`${runtime.url}/#/team?token=${runtime.token}`);
      await page.locator('.team-row').nth(size).waitFor();
      const openings: number[] = [];
      for (let round = 0; round < 9; round++) openings.push(await page.evaluate<number>(timeOpening));
      await page.evaluate(`window.agents = ${JSON.stringify(await runtime.call('agents.list'))};
        window.tell = (event, data) => socket.onmessage({ data: JSON.stringify({ event, data }) })`);
      const times = new Map([['open the team', percentile(openings, 50)]]);
      for (const [what, step] of Object.entries(changes)) times.set(what, await medianOf(page, `await ${step}`));
      await page.close();
      return times;
    });
  });
}
