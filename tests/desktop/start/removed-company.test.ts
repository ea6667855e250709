import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { Bus } from '../../../desktop/platform/linux/services/bus.ts';
import { readRunState } from '../../../desktop/start/launch/run-state.ts';
import { askCompany } from '../../../machine/companies/ask-company.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { desktopApp } from '../../../scripts/folders.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { playSession } from '../services/play-session.ts';

test('once the first company is removed, the app opens the other one, which stays', async () => {
  const { env: desktop, start } = await playSession();
  const bus = await Bus.connect(desktop.DBUS_SESSION_BUS_ADDRESS!);
  onTestFinished(() => bus.close());
  start('gnome-keyring-daemon', '--foreground', '--unlock', '--components=secrets').stdin?.end('horse');
  await expect.poll(() => bus.has('org.freedesktop.secrets')).toBe(true);

  const home = desktop.HOME!;
  const first = join(home, '.config', 'Tamsel');
  const studio = join(home, '.config', 'Tamsel Companies', 'studio');
  const pidOf = (folder: string) => readRunState(folder)?.pid ?? 0;
  for (const folder of [first, studio]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'settings.json'), '{ "devices": { "peer": "off" } }');
    onTestFinished(() => void (pidOf(folder) && attempt(() => process.kill(pidOf(folder), 'SIGKILL'))));
  }
  const env = emptyEnvironment(home, { ...desktop, OSTREL_TEST_DATA: '' });
  const open = () => spawn(process.execPath, [desktopApp], { env, stdio: 'ignore' });
  const removes = async (folder: string, id: string | null) =>
    (await askCompany(folder, 'companies.remove', { id }))?.result !== undefined;

  open();
  await expect.poll(() => removes(first, null)).toBe(true);
  await expect.poll(() => runningCompany(first)).toBeUndefined();
  open();
  await expect.poll(() => readdirSync(first)).toEqual(['company-removed.json', 'lockfile']);
  await expect.poll(() => runningCompany(studio)).toBeDefined();
  expect(await removes(studio, 'studio')).toBe(false);

  process.kill(pidOf(studio), 'SIGINT');
  await expect.poll(() => runningCompany(studio)).toBeUndefined();
  open();
  await expect.poll(() => runningCompany(studio)).toBeDefined();

  const app = pidOf(studio);
  process.kill(app, 'SIGINT');
  await expect.poll(() => processAlive(app)).toBe(false);
  // The browser's own watchers end a moment after it.
  await expect.poll(() => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(studio);
});
