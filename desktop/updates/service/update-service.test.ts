import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { InstallRefusal, UpdateError, type Updater, type UpdaterEvent } from '../updater.ts';
import { type RestartFacts, restartGate } from './restart-gate.ts';
import { UpdateService } from './update-service.ts';

interface Played {
  offered?: string;
  fails?: 'check' | 'download';
  refusal?: InstallRefusal;
  /** By another company's window. */
  installed?: string;
}

function setUp({ autoDownload = false, password = false, knowsIdle = true } = {}) {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const played: Played = { offered: '2.0.0' };
  const done: string[] = [];
  const facts: RestartFacts = { rendererReady: true, runtimeReady: true, idleSeconds: 300 };
  let tell: (event: UpdaterEvent) => void = () => {};
  const updater: Updater = {
    installsItself: true,
    on: (listener) => (tell = listener),
    async checkForUpdates() {
      done.push('check');
      if (played.fails === 'check') throw new UpdateError('ERR_UPDATER_FEED', 'Gone.');
      tell(played.offered ? { type: 'update-available', version: played.offered } : { type: 'update-not-available' });
    },
    async checkInstalled() {
      if (played.installed) tell({ type: 'update-installed', version: played.installed });
      return played.installed !== undefined;
    },
    async downloadUpdate() {
      done.push('download');
      if (played.fails === 'download') throw new UpdateError('ERR_UPDATER_SHA512', 'Wrong.');
      tell({ type: 'update-downloaded' });
    },
    quitAndInstall: () => void done.push('install'),
    ...(password && {
      async authorizeInstall() {
        if (played.refusal) throw played.refusal;
        return { run: async () => void done.push('run'), abort: () => void done.push('abort') };
      },
    }),
  };
  const preference = { autoDownload };
  const lines: string[] = [];
  const service = new UpdateService({
    updater,
    enabled: true,
    machine: { platform: 'linux', arch: 'x64', deb: password },
    version: '1.0.0',
    feed: 'https://releases.example',
    autoDownload: () => preference.autoDownload,
    knowsIdle,
    facts: async () => facts,
    prepareInstall: async () => void done.push('drain'),
    cancelInstall: async () => void done.push('resume'),
    openExternal: async (address) => void done.push(address),
    changed() {},
    log: (text) => lines.push(text),
    clock,
    timers,
  });
  return { service, timers, clock, played, facts, preference, done, lines };
}

test('a window whose app another company has updated offers a restart, and asks for no password', async () => {
  const { service, played, done } = setUp({ password: true });
  played.installed = '2.0.0';
  await service.focused();
  expect(service.state).toMatchObject({ status: 'downloaded', availableVersion: '2.0.0' });
  expect(service.state.needsPassword).toBeUndefined();
  await service.apply();
  expect(done.filter((step) => step !== 'check')).toEqual(['drain', 'install']);
});

test('checks come soon after the start, then rarely, and more slowly while they fail', async () => {
  const { service, timers, played, done, lines } = setUp();
  played.offered = undefined;
  played.fails = 'check';
  service.start();
  await timers.pass(3_000);
  expect(done.splice(0)).toEqual(['check']);
  expect(service.state).toMatchObject({ status: 'error', failure: 'check' });
  await timers.pass(15 * 60_000);
  played.fails = undefined;
  await timers.pass(15 * 60_000);
  expect(done.splice(0)).toHaveLength(2);
  expect(service.state).toMatchObject({ status: 'current' });
  expect(lines).toEqual(['update check failed (ERR_UPDATER_FEED)', 'update check works again after 2 failed']);
  await timers.pass(6 * 3_600_000 - 1);
  expect(done).toEqual([]);
  await timers.pass(1);
  expect(done).toEqual(['check']);
});

test('with automatic downloads the app restarts once nobody minds, and says so before', async () => {
  const { service, timers, clock, facts, done } = setUp({ autoDownload: true });
  facts.idleSeconds = 59.2;
  await service.check();
  expect(done.splice(0)).toEqual(['check', 'download']);
  facts.idleSeconds = 60;
  await timers.pass(1_000);
  expect(service.state).toMatchObject({ status: 'downloaded', restartAt: clock.now() + 10_000 });

  facts.rendererReady = false;
  await timers.pass(10_000);
  expect(service.state.restartAt).toBeUndefined();
  facts.rendererReady = true;
  await service.evaluateRestart();
  await timers.pass(10_000);
  expect(done).toEqual(['drain', 'install']);
  expect(service.state.status).toBe('installing');

  // The app should have ended.
  await timers.pass(20_000);
  expect(done.at(-1)).toBe('resume');
  expect(service.state).toMatchObject({ status: 'downloaded', failure: 'restart' });
  await timers.pass(3_600_000);
  expect(done).toHaveLength(3);
});

test('a readiness that changes during an evaluation is looked at again', async () => {
  const { service, facts } = setUp({ autoDownload: true });
  facts.rendererReady = false;
  await service.check();
  const evaluated = service.evaluateRestart();
  facts.rendererReady = true;
  void service.evaluateRestart();
  await evaluated;
  expect(service.state.restartAt).toBeDefined();
});

test('"Later" and a version that did not land leave the install to the person', async () => {
  const later = setUp({ autoDownload: true });
  await later.service.check();
  expect(later.service.state.waitsForPress).toBeUndefined();
  expect(later.service.defer()).toMatchObject({ waitsForPress: true });
  expect(later.service.state.restartAt).toBeUndefined();
  await later.timers.pass(3_600_000);
  expect(later.done).not.toContain('install');
  await later.service.apply();
  expect(later.done).toContain('install');

  const failed = setUp({ autoDownload: true });
  await failed.service.installFailed('2.0.0');
  await failed.service.check();
  expect([failed.done, failed.service.state.waitsForPress]).toEqual([['check'], true]);
  expect(setUp({ knowsIdle: false }).service.state.waitsForPress).toBe(true);
  // The runtime, which knows of it, may come up after the check.
  const late = setUp({ autoDownload: true });
  await late.service.check();
  await late.service.installFailed('2.0.0');
  expect(late.service.state).toMatchObject({ status: 'downloaded', waitsForPress: true });
  await late.timers.pass(3_600_000);
  expect(late.done).not.toContain('install');
});

test('the button downloads, asks for the password and installs; a closed password window changes nothing', async () => {
  const { service, played, done, timers } = setUp({ password: true, autoDownload: true });
  played.refusal = new InstallRefusal('Closed.', 'retry', true);
  await service.check();
  await timers.pass(3_600_000);
  expect(done).toEqual(['check', 'download']);
  expect(await service.apply()).toMatchObject({ status: 'downloaded', message: 'Closed.' });
  played.refusal = undefined;
  done.length = 0;
  await service.apply();
  expect(done).toEqual(['drain', 'run', 'install']);
});

test.each([
  ['redownload', { status: 'error', failure: 'download' }],
  ['manual', { status: 'available', automaticInstall: false }],
] as const)('a refusal with "%s" says how to go on', async (next, state) => {
  const { service, played } = setUp({ password: true });
  played.refusal = new InstallRefusal('Not installed.', next);
  await service.check();
  await expect(service.apply()).rejects.toThrow('Not installed.');
  expect(service.state).toMatchObject({ ...state, message: 'Not installed.' });
});

test('a failed download can be tried again, and a failed check hides no known version', async () => {
  const { service, played, done } = setUp();
  played.fails = 'download';
  await service.check();
  expect(await service.apply()).toMatchObject({ status: 'error', failure: 'download', availableVersion: '2.0.0' });
  played.fails = undefined;
  await service.check();
  played.fails = 'check';
  expect(await service.check()).toMatchObject({ status: 'available' });
  played.fails = undefined;
  await service.apply();
  expect(done.at(-1)).toBe('install');
});

test.each([
  [
    { rendererReady: true, runtimeReady: true, idleSeconds: 59.2 },
    { now: 'wait', ms: 1_000 },
  ],
  [
    { rendererReady: true, runtimeReady: false, idleSeconds: 20 },
    { now: 'wait', ms: 40_000 },
  ],
  [
    { rendererReady: true, runtimeReady: false, idleSeconds: 90 },
    { now: 'wait', ms: 30_000 },
  ],
  [{ rendererReady: false, runtimeReady: true, idleSeconds: 20 }, { now: 'wait' }],
  [{ rendererReady: true, runtimeReady: true, idleSeconds: 60 }, { now: 'restart' }],
])('%o: %o', (facts, verdict) => {
  expect(restartGate(true, facts)).toEqual(verdict);
});
