import { expect, test } from 'vitest';
import { OstrelError } from '../../common/errors.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import type { HelperOutcome } from './install/helper-launch.ts';
import { UpdateFacade } from './update-facade.ts';
import { InstallRefusal, type UpdaterEvent } from './updater.ts';

/** An app in which anything may fail, and whose person and agents want everything at once. Gives its story when it ended badly. */
async function live(seed: number): Promise<string[]> {
  const pick = randomNumbers(seed);
  const chance = (percent: number) => pick(100) < percent;
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const done: string[] = [];
  const note = (what: string) => void done.push(what);
  const app = { ended: false, runs: true, paused: false, password: chance(50) };
  const later = () => new Promise<void>((resolve) => void timers.set(resolve, pick(4) === 0 ? pick(30_000) : 0));
  const mayFail = async (what: string, percent = 20) => {
    await later();
    if (chance(percent)) throw new Error(what);
  };
  let tell: (event: UpdaterEvent) => void = () => {};
  const quit = () => {
    if (app.ended || facade.blockFailedUpdateQuit()) return;
    app.ended = true;
    if (facade.commitDrainedQuit()) return note('quit for the update');
    note('quit');
    service.dispose();
    app.runs = false;
  };
  const rpc = {
    async call(method: string, { cancel }: { cancel?: boolean } = {}) {
      if (!app.runs) throw new OstrelError('unavailable', 'Not running.');
      await later();
      if (!app.runs) throw new OstrelError('unavailable', 'Not running.');
      if (method === 'system.prepareRestart') {
        if (!cancel && chance(20)) throw new OstrelError('conflict', 'Busy.');
        app.paused = !cancel;
        if (!cancel && chance(10)) throw new OstrelError('timeout', 'Done, but too late.');
        note(cancel ? 'unpaused' : 'paused');
      }
      return { ready: chance(80) };
    },
  };
  const facade: UpdateFacade = new UpdateFacade({
    updater: {
      installsItself: true,
      on: (listener) => (tell = listener),
      async checkForUpdates() {
        await mayFail('check');
        tell(chance(80) ? { type: 'update-available', version: `2.0.${pick(2)}` } : { type: 'update-not-available' });
      },
      async downloadUpdate() {
        await mayFail('download');
        tell({ type: 'update-downloaded' });
      },
      quitAndInstall() {
        note('installer');
        if (chance(70)) facade.quitForUpdate();
        else if (chance(50)) tell({ type: 'error', error: new Error('No installer.') });
      },
      ...(app.password && {
        async authorizeInstall() {
          await later();
          if (chance(30))
            throw new InstallRefusal('No.', (['retry', 'redownload', 'manual'] as const)[pick(3)] ?? 'retry');
          return { run: () => mayFail('run'), abort() {} };
        },
      }),
    },
    holdsWork: async () => chance(10),
    mayLeave: async () => chance(90),
    enabled: true,
    machine: { platform: 'linux', arch: 'x64', deb: app.password },
    version: '1.0.0',
    feed: 'https://releases.example',
    autoDownload: () => chance(70),
    openExternal: async () => {},
    window: { pageReady: true, prepareRestart: () => later().then(() => chance(80)) },
    idleSeconds: async () => pick(200),
    link: {
      rpc: rpc as never,
      async stop() {
        await later();
        app.runs = false;
        note('stopped');
      },
      start() {
        app.runs = true;
        app.paused = false;
        note('started');
      },
    },
    publish() {},
    helperFor: () => ({ command: 'helper', args: [], cwd: '/' }),
    run: (_, outcome: HelperOutcome) => {
      note('helper');
      if (chance(30)) throw new Error('No helper.');
      void later().then(() => (chance(50) ? outcome.started() : outcome.failed(new Error('No.'))));
    },
    logs: '/',
    quit: () => void later().then(quit),
    log: note,
    clock,
    timers,
  });
  const { service } = facade;
  const wishes = [
    async () => void (chance(20) && quit()),
    async () => void (chance(20) && tell({ type: 'error', error: new Error('Out of the blue.') })),
    () => service.check(),
    () => service.apply(),
    () => service.apply(),
    () => service.download(),
    () => service.focused(),
    () => service.autoDownloadChanged(),
    () => facade.installFile('/'),
    () => facade.updateNow(),
    () => facade.runtimeUp(),
  ];
  service.start();
  for (let step = 0; step < 30 && !app.ended; step++) {
    const wish = pick(wishes.length);
    void wishes[wish]?.().catch(() => {});
    await timers.pass(pick(2) === 0 ? 0 : pick(60_000));
  }
  await timers.pass(10 * minuteMs);
  const late = done.slice(done.findIndex((what) => what.startsWith('quit')));
  const mayInstall = late[0] === 'quit for the update';
  const isLate = (what: string) => what === 'started' || (!mayInstall && ['helper', 'installer'].includes(what));
  if (app.ended ? late.some(isLate) : !app.runs || app.paused)
    return [...done, JSON.stringify([app, service.state, facade.draining])];
  return [];
}

test('whatever fails, an update leaves a running company or ends the app', async () => {
  for (let seed = 1; seed <= 300; seed++) expect(await live(seed), `seed ${seed}`).toEqual([]);
});
