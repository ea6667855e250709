import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { playDesktop } from './played-desktop.ts';

test('a runtime that is killed comes back, and a window that waits gets a new port', async () => {
  const desktop = playDesktop();
  const { link, children, statuses } = desktop;
  const window = await desktop.window();
  const agents = await window.call('agents.list', undefined);
  expect(agents.length).toBeGreaterThan(0);

  const heard: unknown[] = [];
  window.on('settings.updated', (event) => heard.push(event));
  await window.subscribe('system');
  await window.call('settings.update', { profile: { name: 'Ada' } });
  await expect.poll(() => heard.length).toBeGreaterThan(0);

  process.kill(children[0]!.pid!, 'SIGKILL');
  await expect.poll(() => link.status).toEqual({ state: 'restarting', inMs: 1_000 });
  expect(window.connected).toBe(false);
  const again = await desktop.window();
  expect(await again.call('agents.list', undefined)).toHaveLength(agents.length);
  expect(statuses.map(({ state }) => state)).toEqual(['starting', 'up', 'restarting', 'starting', 'up']);
  expect(readFileSync(join(desktop.data, 'logs', 'main.log'), 'utf8')).toContain('[main] runtime exited with code');

  await link.stop();
  expect(children.map(({ pid }) => isRunning(pid))).toEqual([false, false]);
  expect(await link.desktopPort()).toBeUndefined();
});

function isRunning(pid = 0): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
