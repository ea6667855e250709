import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PlayedMeetingServer } from '../../fakes/meeting-server/played-meeting-server.ts';
import { distDir } from '../../scripts/folders.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { sayYes, twoPcs } from './two-pcs.ts';

const sleeper = join(distDir, 'runtime', 'sleeper.js');

test('a PC whose app was closed is woken from another one', async () => {
  const server = await PlayedMeetingServer.start();
  onTestFinished(() => server.close());
  const [home, laptop] = await twoPcs();
  for (const pc of [home, laptop]) await pc.call('settings.update', { devices: { relay: server.url } });
  await laptop.call('remote.connect', { code: (await home.call('remote.state')).self.myId });
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true });
  await sayYes(laptop);
  const other = async () => (await home.call('devices.list')).find(({ self }) => !self);
  await expect.poll(async () => (await other())?.caps.wakeKey).toEqual(expect.any(String));
  const record = () => JSON.parse(readFileSync(join(laptop.data, 'wake.json'), 'utf8'));
  await expect.poll(() => record().pins).toHaveLength(1);
  await laptop.stop();
  const wake = async () => home.call('devices.wake', { id: (await other())?.id });
  await expect(wake()).rejects.toThrow('is not waiting at the meeting server');

  // The helper that the desktop app leaves behind starts what it was given.
  const started = join(laptop.data, 'started');
  const helper = spawn(process.execPath, [sleeper, laptop.data, '--', '/usr/bin/touch', started], { env: {} });
  onTestFinished(() => void helper.kill('SIGKILL'));
  const ended = new Promise((resolve) => helper.once('exit', resolve));
  await expect.poll(() => wake().catch(() => undefined)).toEqual({ ok: true });
  expect(await ended).toBe(0);
  expect(existsSync(started)).toBe(true);
});

test.each([
  { what: 'what is due in half a minute', dueInMs: 31_000, wakes: true, starts: true },
  { what: 'what is due in a moment, and not before', dueInMs: 4000, wakes: true, starts: true },
  { what: 'nothing, where nothing is due', dueInMs: null, wakes: true, starts: false },
  { what: 'nothing, where the person wants no waking', dueInMs: 0, wakes: false, starts: false },
])('without other devices, the helper starts the closed app for $what', async ({ dueInMs, wakes, starts }) => {
  const data = tempFolder();
  const at = dueInMs === null ? null : Date.now() + dueInMs;
  writeFileSync(join(data, 'next-due.json'), JSON.stringify({ at }));
  if (wakes) writeFileSync(join(data, 'wake.json'), '{"v":1}');
  const started = join(data, 'started');
  const helper = spawn(process.execPath, [sleeper, data, '--', '/usr/bin/touch', started], { env: {} });
  onTestFinished(() => void helper.kill('SIGKILL'));
  expect(await new Promise((resolve) => helper.once('exit', resolve))).toBe(0);
  expect(existsSync(started)).toBe(starts);
  if (dueInMs === 4000) expect(Date.now()).toBeGreaterThanOrEqual(at ?? 0);
});
