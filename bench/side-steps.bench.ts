import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { asObject, asText } from '../common/json.ts';
import { findChromium, startChromium } from '../desktop/platform/chromium/start-chromium.ts';
import { FakeWebTab } from '../desktop/platform/fake/fake-web-tabs.ts';
import type { Devtools } from '../desktop/platform/web-tabs.ts';
import { runStep } from '../desktop/side/acting/run-step.ts';
import { newStepGroup } from '../desktop/side/acting/step-groups.ts';
import { AgentMemory } from '../desktop/side/agent-memory.ts';
import { OpenTab } from '../desktop/side/guard/open-tab.ts';
import { takeSnapshot } from '../desktop/side/reading/take-snapshot.ts';
import { SideTabSession } from '../desktop/side/session/side-tab-session.ts';
import { emptyEnvironment } from '../tests/support/empty-machine.ts';
import { percentile, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const runs = 200;
const rows = Array.from({ length: 60 }, (_, n) => `<li><a href="#${n}">Order ${n}</a> <button>Open</button></li>`);
const shop = `<title>Orders</title><button id="next">Next</button> <input aria-label="Name"> <ul>${rows.join('')}</ul>`;
/** What the loader of this script writes into functions, which then run in a page. */
const loaderWord = 'globalThis.__name = (one) => one';

/** An agent's steps on a person's tab, without the pointer's way, beside the commands that each needs at least. */
export async function run(): Promise<void> {
  const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end(shop));
  await new Promise<void>((ready) => site.listen(0, '127.0.0.1', ready));
  try {
    await withFolder((folder) => measure(folder, `http://127.0.0.1:${(site.address() as AddressInfo).port}/`));
  } finally {
    site.closeAllConnections();
    site.close();
  }
}

async function measure(folder: string, url: string): Promise<void> {
  const env = emptyEnvironment(folder);
  const args = ['--headless=new', '--window-size=1000,700'];
  const browser = startChromium({ program: findChromium(env) ?? '', profile: join(folder, 'profile'), env, args });
  try {
    const { targetId } = await browser.call('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true });
    const devtoolsOf = (session: string): Devtools => ({
      call: (method, params) => browser.call(method, params, session),
      on: (event, listener) => browser.on(event, (params, from) => void (from === session && listener(params))),
      child: devtoolsOf,
    });
    const devtools = devtoolsOf(asText(sessionId));
    const early = { source: loaderWord, worldName: 'ostrel-side', runImmediately: true };
    await devtools.call('Page.addScriptToEvaluateOnNewDocument', early);
    const web = Object.assign(new FakeWebTab() as Omit<FakeWebTab, 'devtools'>, { devtools });
    const tab = new SideTabSession('web-1', web, { onPerson() {}, onPick() {} });
    const loaded = new Promise<void>((done) => void tab.cdp.on('Page.loadEventFired', () => done()));
    await tab.cdp.send('Page.navigate', { url });
    await loaded;

    const open = await OpenTab.enter(tab, { agent: { id: 'ann', name: 'Ann' } }, new AgentMemory());
    const { refs } = (await takeSnapshot(open)).snapshot;
    const refOf = (wanted: string) => [...refs].find(([, { name }]) => name === wanted)?.[0] ?? '';
    const context = { open, worker: 'ann', motion: 'instant' as const, group: newStepGroup(), moved() {} };
    const [next, name] = [refOf('Next'), refOf('Name')];
    const click = { action: 'click', ref: next } as const;
    await compare('a click', {
      bare: () => bareClick(devtools, Number(next.slice(1))),
      ours: () => runStep(context, click),
    });
    const fill = { action: 'fill', ref: name, value: 'Ann' } as const;
    await compare('a field filled in', {
      bare: () => bareFill(devtools, Number(name.slice(1))),
      ours: () => runStep(context, fill),
    });
  } finally {
    await browser.close();
  }
}

/** In turns, since other work on the machine slows both. */
async function compare(label: string, work: { bare(): Promise<void>; ours(): Promise<void> }): Promise<void> {
  const [bare, ours]: [number[], number[]] = [[], []];
  for (let run = 0; run < runs; run++) {
    bare.push(await timeOf(work.bare));
    ours.push(await timeOf(work.ours));
  }
  report('ms', { label, value: percentile(ours, 50) }, { label: 'the bare commands', value: percentile(bare, 50) });
}

async function bareClick({ call }: Devtools, backendNodeId: number): Promise<void> {
  await call('DOM.scrollIntoViewIfNeeded', { backendNodeId });
  const { quads } = await call('DOM.getContentQuads', { backendNodeId });
  const [[left = 0, top = 0, , , right = 0, bottom = 0] = []] = quads as number[][];
  // Marked as an agent's mouse, for which no agent makes way.
  const at = { x: (left + right) / 2, y: (top + bottom) / 2, clickCount: 1, pointerType: 'mouse', twist: 1 };
  await call('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
  await call('Input.dispatchMouseEvent', { type: 'mousePressed', ...at, button: 'left', buttons: 1 });
  await call('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at, button: 'left' });
}

async function bareFill({ call }: Devtools, backendNodeId: number): Promise<void> {
  const { object } = await call('DOM.resolveNode', { backendNodeId });
  await call('DOM.focus', { backendNodeId });
  const select = 'function () { this.select(); }';
  await call('Runtime.callFunctionOn', { objectId: asObject(object).objectId, functionDeclaration: select });
  await call('Input.insertText', { text: 'Ann' });
}
