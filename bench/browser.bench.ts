import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import { restMs } from '../runtime/browser/browser-manager.ts';
import { findChromium } from '../scripts/find-chromium.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { connectScriptedModel, modelOfWire } from '../tests/support/scripted-company.ts';
import { stepByStep } from '../tests/support/step-by-step.ts';
import { medianTime, percentile, report, timeOf } from './measure.ts';
import { memoryOf, processFamily } from './process-family.ts';
import { withFolder } from './with-runtime.ts';

const clicks = 30;
const rounds = 5;
const browsers = 5;

const rows = Array.from({ length: 60 }, (_, n) => `<li><a href="#${n}">Order ${n}</a> <button>Open</button></li>`);
const shop = `<title>Orders</title><h1>Orders</h1> <button id="next">Next</button> <p id="count">0</p> <ul>${rows.join('')}</ul>
  <script>let n = 0; next.onclick = async () => { await fetch('/next'); count.textContent = ++n; }</script>`;

/** Agents' browsers in the built runtime, beside the same Chromium in the driver's hands alone. */
export async function run(): Promise<void> {
  const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end(shop));
  await new Promise<void>((ready) => site.listen(0, '127.0.0.1', ready));
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  try {
    await withFolder(async (folder) => {
      const bare = await measureBare(folder, url);
      const ours = await measureOurs(join(folder, 'company'), url);
      const driver = { label: 'the bare driver', value: bare.click };
      const click = { label: 'a click and what changed, without the page’s rest', value: ours.click - restMs };
      report('ms', click, driver);
      const alone = { label: 'unwatched', value: ours.click };
      report('ms', { label: 'the same while somebody watches the live picture', value: ours.watched }, alone);
      const memory = { label: 'as many bare ones', value: bare.memory };
      report('MB', { label: `${browsers} agents’ browsers`, value: ours.memory }, memory);
    });
  } finally {
    site.closeAllConnections();
    site.close();
  }
}

async function measureBare(folder: string, url: string) {
  const contexts: BrowserContext[] = [];
  try {
    for (let n = 0; n < browsers; n++) contexts.push(await bareBrowser(join(folder, `bare-${n}`), url));
    const memory = memoryOf(processFamily(process.pid).filter((pid) => pid !== process.pid));
    const page = contexts[0]?.pages()[0] as Page;
    const click = await medianTime(clicks, async (n) => {
      await page.getByRole('button', { name: 'Next' }).click();
      // Whoever drives it by hand knows what to wait for.
      await page.locator('#count', { hasText: new RegExp(`^${n + 1}$`) }).waitFor();
      await page.ariaSnapshot({ mode: 'ai' });
    });
    return { click, memory };
  } finally {
    await Promise.all(contexts.map((context) => context.close()));
  }
}

async function bareBrowser(profile: string, url: string): Promise<BrowserContext> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    chromiumSandbox: process.getuid?.() !== 0,
  });
  await context.pages()[0]?.goto(url);
  return context;
}

async function measureOurs(data: string, url: string) {
  const model = await ModelServer.start({ models: [modelOfWire.chat] });
  const runtime = await RuntimeProcess.start({ data, fake: false });
  try {
    await connectScriptedModel(runtime, model);
    const { started, use } = stepByStep(model);
    const client = await runtime.connect();
    const chat = (await client.call('chats.list')).find(({ settings }) => settings.direct);
    await client.call('messages.send', { conversationId: chat?.id, body: 'Look at the orders.' });
    await started;
    const opened = await use('browser.open', { url });
    const ref = /button "Next" \[ref=(\w+)\]/.exec(opened)?.[1];
    const click = () => timeOf(() => use('browser.act', { action: 'click', ref, motion: 'instant' }));
    const agentId = chat?.members.find(({ kind }) => kind === 'agent')?.memberId ?? '';
    const times = { unwatched: [] as number[], watched: [] as number[] };
    // In turns, since a busy machine is not busy evenly.
    for (let round = 0; round < rounds; round++) {
      for (let n = 0; n < clicks / rounds; n++) times.unwatched.push(await click());
      const viewer = await runtime.connect();
      await viewer.call('browser.subscribe', { agentId });
      for (let n = 0; n < clicks / rounds; n++) times.watched.push(await click());
      viewer.close();
    }
    client.close();

    for (let n = 1; n < browsers; n++) {
      const { id } = await runtime.call('agents.create', { name: `Agent ${n}` });
      await runtime.call('browser.takeover', { agentId: id, on: true, url });
    }
    const family = processFamily(runtime.child.pid ?? 0);
    return {
      click: percentile(times.unwatched, 50),
      watched: percentile(times.watched, 50),
      memory: memoryOf(family.slice(1)),
    };
  } finally {
    await runtime.stop('SIGTERM');
    await model.close();
  }
}
