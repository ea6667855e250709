import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../common/deferred.ts';
import { tempFolder } from '../tests/support/temp-folder.ts';
import { FakeServices, FakeTray } from './platform/fake/fake-services.ts';
import { FakeShell } from './platform/fake/fake-shell.ts';
import type { DesktopServices } from './platform/services.ts';
import type { QuitCause } from './start/launch/decide-launch.ts';
import { startDesktop } from './start-desktop.ts';
import { playedWindow } from './window/played-window.test-support.ts';

/** The whole desktop process on a desktop that offers only what is given here. */
async function startOn(offered: Partial<Pick<DesktopServices, 'tray' | 'keyring' | 'power'>> = {}) {
  const folder = tempFolder();
  mkdirSync(join(folder, 'desktop/page'), { recursive: true });
  writeFileSync(join(folder, 'desktop/page/desktop-api.js'), '');
  for (const event of ['uncaughtException', 'unhandledRejection']) {
    const before = process.listeners(event as 'uncaughtException');
    onTestFinished(() => {
      const added = process.listeners(event as 'uncaughtException').filter((listener) => !before.includes(listener));
      for (const listener of added) process.removeListener(event, listener);
    });
  }
  const services = Object.assign(new FakeServices(), offered);
  const windows: ReturnType<typeof playedWindow>[] = [];
  const shell = new FakeShell({
    services,
    openWindow(options) {
      windows.push(playedWindow(options));
      return windows.at(-1)!.window;
    },
  });
  const ends: unknown[] = [];
  const recorded: QuitCause[] = [];
  const desktop = await startDesktop({
    shell,
    appDir: folder,
    app: { version: '1.0.0', packaged: true, dataDir: folder, executable: '/app' },
    company: null,
    background: false,
    env: { OSTREL_TEST_DATA: folder },
    again: { program: '/app', args: [] },
    languages: ['en'],
    operations: {},
    recordQuit(by) {
      ends.push(by);
      recorded.push(by);
      return recorded[0]!;
    },
    exit: (code) => ends.push(code),
  });
  const runtime = shell.runtimes[0]!;
  return { desktop, services, shell, windows, runtime, ends };
}

test('on a desktop that has nothing more, closing the window quits the app after a word', async () => {
  const { services, windows, runtime, ends, shell } = await startOn();
  services.answers.push('Keep open', 'Quit');
  windows[0]!.asksToClose();
  await expect.poll(() => services.asked).toHaveLength(1);
  expect(ends).toEqual([]);
  windows[0]!.asksToClose();
  await expect.poll(() => runtime.types()).toContain('shutdown');
  runtime.end(0);
  await expect.poll(() => ends).toEqual(['person', 0]);
  expect(shell.isClosed).toBe(true);
});

test('with a tray, the app goes on without its window until the tray quits it', async () => {
  const tray = new FakeTray();
  const { services, windows, runtime, ends } = await startOn({ tray });
  windows[0]!.asksToClose();
  await expect.poll(() => windows[0]!.window.state.destroyed).toBe(true);
  tray.click();
  await expect.poll(() => windows).toHaveLength(2);
  expect([services.asked, ends]).toEqual([[], []]);
  tray.choose('Quit');
  await expect.poll(() => runtime.types()).toContain('shutdown');
  runtime.end(0);
  await expect.poll(() => ends).toEqual(['person', 0]);
  expect(tray.isShown).toBe(false);
});

test('the page hears that the system asks for the password of the keyring, and when it is given', async () => {
  const answered = deferred<undefined>();
  const keyring = { problem: () => answered.promise, encrypt: vi.fn(), decrypt: vi.fn() };
  const { runtime, windows } = await startOn({ keyring });
  const status = () => windows[0]!.sent.findLast(({ channel }) => channel === 'runtime:status')?.args;
  runtime.say({ type: 'host', id: 1, op: 'storage.ready', args: {} });
  expect(status()).toEqual([{ state: 'starting', waitsFor: 'keyring' }]);
  answered.resolve(undefined);
  await expect.poll(status).toEqual([{ state: 'starting' }]);
});

test('a page learns that this desktop has no broker to set up', async () => {
  const { windows } = await startOn();
  windows[0]!.says('ask', 1, 'broker:get');
  const answer = [1, { ok: true, value: { state: 'unavailable' } }];
  await expect.poll(() => windows[0]!.sent).toContainEqual({ channel: 'answer', args: answer });
});

test('other devices hear that the system ended the session, though the app then quits like any other', async () => {
  const listeners: Parameters<DesktopServices['power']['onEvent']>[0][] = [];
  const power = {
    onEvent: (listener: (typeof listeners)[0]) => {
      listeners.push(listener);
      return () => {};
    },
  };
  const { desktop, runtime } = await startOn({ power });
  const [init] = runtime.heard;
  runtime.ready(init?.type === 'init' ? init.token : '');
  const reasons: unknown[] = [];
  runtime.ports[0]!.onMessage((message) => {
    const { id, method, params } = message as { id: number; method: string; params?: { reason: string } };
    if (method === 'devices.bye') reasons.push(params?.reason);
    runtime.ports[0]!.post({ id, result: { ok: true, sleeper: false } });
  });
  for (const listener of listeners) listener('shutdown');
  void desktop.quit();
  await expect.poll(() => runtime.types()).toContain('shutdown');
  expect(reasons).toEqual(['session-end', 'session-end']);
});
