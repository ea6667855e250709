import type { Browser } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report } from './measure.ts';
import { keepSocket, medianOf } from './page-steps.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const [small, big] = [await measure(browser, 20), await measure(browser, 2000)];
    const labels = {
      open: 'open the log on a run of 2,000 steps',
      step: 'show one more step in that log',
      barStep: "show one more step in the chat's live bar",
    };
    for (const key of ['open', 'step', 'barStep'] as const)
      report('ms', { label: labels[key], value: big[key] }, { label: 'of 20', value: small[key] });
  } finally {
    await browser.close();
  }
}

function measure(browser: Browser, steps: number) {
  return withFolder(async (data) => {
    const { run, chatId } = await withServices(data, ({ db, runs }) => {
      const { agents, chats } = fillBigCompany(db, { agents: 1, chats: 1, messages: 10, tasks: 0 });
      const run = runs.start({ agentId: agents[0]!, trigger: 'message' });
      db.tx(() => {
        for (let n = 0; n < steps; n++) {
          const [name, callId] = ['files.read', `c${n}`];
          runs.item(run.id, { kind: 'tool_call', name, data: { callId, args: { path: `notes/${n}.md` } } });
          runs.item(run.id, { kind: 'tool_result', name, data: { callId, ok: true, output: 'word '.repeat(100) } });
        }
      });
      runs.end(run.id, { status: 'done' });
      return { run, chatId: chats[0]! };
    });
    return withRuntimeOn(data, async (runtime) => {
      const { id: runId, agentId, startedAt } = run;
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, serviceWorkers: 'block' });
      await page.addInitScript(keepSocket);
      await page.goto(`${runtime.url}/#/team/${agentId}/work?token=${runtime.token}`);
      await page.locator('.run-step').first().waitFor();
      await page.evaluate(`window.tell = (event, data) => socket.onmessage({ data: JSON.stringify({ event, data }) });
        window.seq = 10000;
        window.step = () => ['tool_call', 'tool_result'].forEach((kind, nth) => tell('run.item', { id: 'i' + ++seq,
          runId: '${runId}', seq, kind, name: 'files.list', data: { callId: 'n' + (seq - nth) }, effectStatus: 'none' }));
        window.show = async (hash, selector) => {
          const start = performance.now();
          location.hash = hash;
          while (!document.querySelector(selector)) await new Promise((next) => setTimeout(next));
          document.body.offsetHeight;
          return performance.now() - start;
        }; 0`);
      const openings: number[] = [];
      for (let round = 0; round < 7; round++) {
        await page.evaluate(`show('/team/${agentId}', '.prompt-preview')`);
        openings.push(await page.evaluate<number>(`show('/team/${agentId}/work', '.run-step')`));
      }

      const active = [{ runId, agentId, startedAt, chats: [chatId] }];
      await page.evaluate(
        `tell('run.upserted', ${JSON.stringify(run)}); tell('agent.activity', ${JSON.stringify({ active })})`,
      );
      await page.getByRole('button', { name: 'Stop', exact: true }).waitFor();
      await page.locator('.work-view').evaluate((scroller) => scroller.scrollTo(0, scroller.scrollHeight));
      const step = await medianOf(page, 'step()');

      await page.evaluate(`show('/chat/${chatId}', '.live-run')`);
      await page.getByRole('button', { name: /^Open what/ }).click();
      await page.locator('.run-step').first().waitFor();
      const barStep = await medianOf(page, 'step()');
      await page.close();
      return { open: percentile(openings, 50), step, barStep };
    });
  });
}
