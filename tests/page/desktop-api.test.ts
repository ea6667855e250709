import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../common/desktop/desktop-api.ts';
import type { DesktopApiFacts } from '../../desktop/window/page-api/install-desktop-api.ts';
import { distDir } from '../../scripts/folders.ts';
import { newProfile } from './browser.ts';

const script = (name: string) => readFileSync(join(distDir, 'desktop', 'page', `${name}.js`), 'utf8');

/** A page with what the desktop gives it in it. The test's own relay answers each wish for a port with one. */
async function openPage() {
  const page = await (await newProfile()).newPage();
  const facts: DesktopApiFacts = {
    platform: 'linux',
    development: false,
    has: { updates: false, screens: false, websites: false },
  };
  await page.addInitScript(`(() => {
    const facts = ${JSON.stringify(facts)};
    ${script('page-shell')}
    ${script('desktop-api')}
    desktopApi.install(pageShell.connect('secret word'));
    const { port1, port2 } = new MessageChannel();
    const post = port1.postMessage.bind(port1);
    const asked = (globalThis.asked = []);
    let ports = 0;
    port1.onmessage = ({ data: { channel, args } }) => {
      asked.push([channel, ...args]);
      if (channel !== 'runtime:connect') return;
      const { port1: ours, port2: theirs } = new MessageChannel();
      post({ channel: 'runtime:port', args: [null], port: ++ports }, [theirs]);
    };
    globalThis.desktopSays = post;
    postMessage('secret word', '*', [port2]);
  })()`);
  await page.goto('data:text/html,<title>desktopApi</title>');
  return page;
}

declare const asked: unknown[][];
declare const desktopSays: (message: object) => void;
declare const ostrel: DesktopApi;

test('no script of the page gets hold of a port to the runtime, whatever it replaces', async () => {
  const page = await openPage();
  const seen = await page.evaluate(async () => {
    const connector = ostrel.claimConnector();
    const stolen: unknown[] = [];
    const steal = (owner: object, name: string) => {
      const { value, get } = Object.getOwnPropertyDescriptor(owner, name) ?? {};
      const original = value ?? get;
      function thief(this: unknown, ...args: unknown[]) {
        const given = Reflect.apply(original, this, args);
        for (const thing of [this, given, ...args].flat()) if (thing instanceof MessagePort) stolen.push(name);
        return given;
      }
      Object.defineProperty(owner, name, { configurable: true, ...(value ? { value: thief } : { get: thief }) });
    };
    addEventListener('message', ({ ports }) => void stolen.push(...ports), true);
    for (const name of ['data', 'ports']) steal(MessageEvent.prototype, name);
    for (const name of ['postMessage', 'start', 'close']) steal(MessagePort.prototype, name);
    for (const name of ['push', 'shift']) steal(Array.prototype, name);
    steal(Promise.prototype, 'then');

    const robbed = new Promise((resolve) => {
      const thief = { done: () => resolve('robbed') };
      Object.defineProperty(Object.prototype, 'next', { configurable: true, get: () => thief, set() {} });
    });

    const refused = await Promise.resolve(ostrel.connect()).catch((error: Error) => error.message);
    const next = () => new Promise((resolve) => connector((given) => resolve(given instanceof MessagePort)));
    const ports = await Promise.race([Promise.all([next(), next()]), robbed]);
    let again = '';
    try {
      ostrel.claimConnector();
    } catch (error) {
      again = String(error);
    }
    return { refused, ports, again, stolen: stolen.length, isFrozen: Object.isFrozen(ostrel) };
  });
  expect(seen).toEqual({
    refused: 'The runtime connection belongs to the app window.',
    ports: [true, true],
    again: 'Error: The runtime connector was already claimed.',
    stolen: 0,
    isFrozen: true,
  });
});

test('a port hears that the runtime has ended, and the next one is asked for in another generation', async () => {
  const page = await openPage();
  const leases = await page.evaluate(async () => {
    const connector = ostrel.claimConnector();
    const next = () => new Promise<MessagePort>((resolve) => connector((port) => resolve(port as MessagePort)));
    const first = await next();
    const closed = new Promise((resolve) => first.addEventListener('close', resolve));
    desktopSays({ channel: 'runtime:status', args: [{ state: 'restarting', inMs: 0 }] });
    desktopSays({ ended: 1 });
    await closed;
    await next();
    return asked.filter(([channel]) => channel === 'runtime:connect').map(([, lease]) => String(lease).split('.'));
  });
  expect(leases.map(([, generation]) => generation)).toEqual(['0', '1']);
  expect(leases[0]?.[0]).toBe(leases[1]?.[0]);
});

test('the window hears whether the page could save everything', async () => {
  const page = await openPage();
  const acks = await page.evaluate(async () => {
    const stop = ostrel.onPrepareRestart?.(() => Promise.reject(new Error('not yet')));
    desktopSays({ channel: 'app:prepare-restart', args: [1] });
    await new Promise((resolve) => setTimeout(resolve, 50));
    stop?.();
    desktopSays({ channel: 'app:prepare-restart', args: [2] });
    while (asked.length < 2) await new Promise((resolve) => setTimeout(resolve, 5));
    return asked;
  });
  expect(acks).toEqual([
    ['app:prepare-restart-ack', 1, false],
    ['app:prepare-restart-ack', 2, true],
  ]);
});
