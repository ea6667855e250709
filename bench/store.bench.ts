import type { Browser, Page } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const keepSocket = `WebSocket = class extends WebSocket { constructor(url) { super(url); window.socket = this; } }`;

export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const small = await inCompany(browser, 10, eventTime);
    await inCompany(browser, 1000, async (page, runtime, chats) => {
      const big = await eventTime(page, runtime, chats);
      report(
        'µs',
        { label: 'a line with its chat and a task, among 1,000 chats', value: big },
        { label: 'among 10', value: small },
      );
      const early = await heapAfterOpening(page, chats.slice(0, 50));
      const late = await heapAfterOpening(page, chats.slice(50, 200));
      report(
        'MB',
        { label: "the page's heap after opening 200 chats", value: late },
        { label: 'after 50', value: early },
      );
    });
  } finally {
    await browser.close();
  }
}

/** A narrow window shows the open chat and no list: what is measured is the store. */
function inCompany<T>(
  browser: Browser,
  size: number,
  work: (page: Page, runtime: RuntimeProcess, chats: string[]) => Promise<T>,
) {
  return withFolder(async (data) => {
    const { chats } = await withServices(data, ({ db }) =>
      fillBigCompany(db, { agents: 5, chats: size, messages: size * 100, tasks: size * 5 }),
    );
    return withRuntimeOn(data, async (runtime) => {
      const page = await browser.newPage({ viewport: { width: 600, height: 800 }, serviceWorkers: 'block' });
      await page.addInitScript(keepSocket);
      await page.goto(`${runtime.url}/#/chat/${chats[0]}?token=${runtime.token}`);
      await page.locator('[role=log][aria-busy=false]').waitFor();
      return work(page, runtime, chats).finally(() => page.close());
    });
  });
}

async function eventTime(page: Page, runtime: RuntimeProcess, chats: string[]): Promise<number> {
  const chat = await runtime.call('chats.get', { id: chats.at(-1) });
  const [task] = await runtime.call('tasks.list', { status: ['open'], assigneeKind: 'agent' });
  const frames = Object.entries({ 'message.created': chat.last, 'conversation.upserted': chat, 'task.upserted': task });
  const texts = frames.map(([event, data]) => JSON.stringify({ event, data }));
  const times = await page.evaluate<number[]>(`(async () => {
    const times = [];
    for (let round = 0; round < 15; round++) {
      const start = performance.now();
      for (let n = 0; n < 200; n++) for (const data of ${JSON.stringify(texts)}) await socket.onmessage({ data });
      times.push((performance.now() - start) * 5);
      await new Promise(requestAnimationFrame);
    }
    return times;
  })()`);
  return percentile(times, 50);
}

async function heapAfterOpening(page: Page, chats: string[]): Promise<number> {
  for (const id of chats) {
    await page.evaluate(`location.hash = '/chat/${id}'; new Promise((done) => setTimeout(done, 20))`);
    await page.locator('[role=log][aria-busy=false]').waitFor();
  }
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('HeapProfiler.collectGarbage');
  return (await devTools.send('Runtime.getHeapUsage')).usedSize / 2 ** 20;
}
