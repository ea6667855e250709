import { expect, test } from 'vitest';
import { OstrelError } from '../../common/errors.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { hostUpdates } from './host-updates.ts';
import type { HelperOutcome } from './install/helper-launch.ts';
import { UpdateFacade } from './update-facade.ts';
import type { UpdaterEvent } from './updater.ts';

function setUp({ password = false, offered = true, autoDownload = false } = {}) {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const done: string[] = [];
  const played = { draftsSaved: true, runtimeIsThere: true, holdsWork: false, mayLeave: true };
  let tell: (event: UpdaterEvent) => void = () => {};
  const helper: { outcome?: HelperOutcome } = {};
  const call = async (method: string, params: object) => {
    if (!played.runtimeIsThere) throw new OstrelError('unavailable', 'Not running.');
    done.push(`${method} ${JSON.stringify(params)}`);
    return { ready: true };
  };
  const facade: UpdateFacade = new UpdateFacade({
    updater: {
      installsItself: true,
      on: (listener) => (tell = listener),
      checkForUpdates: async () =>
        tell(offered ? { type: 'update-available', version: '2.0.0' } : { type: 'update-not-available' }),
      downloadUpdate: async () => tell({ type: 'update-downloaded' }),
      quitAndInstall: () => facade.quitForUpdate(),
      ...(password && { authorizeInstall: async () => ({ run: async () => {}, abort() {} }) }),
    },
    enabled: true,
    machine: { platform: 'linux', arch: 'x64', deb: password },
    version: '1.0.0',
    feed: 'https://releases.example',
    autoDownload: () => autoDownload,
    openExternal: async () => {},
    window: { pageReady: true, prepareRestart: async () => played.draftsSaved },
    holdsWork: async () => played.holdsWork,
    mayLeave: async () => played.mayLeave,
    idleSeconds: async () => 300,
    link: { rpc: { call } as never, stop: async () => void done.push('stop'), start: () => void done.push('start') },
    publish() {},
    helperFor: () => ({ command: 'helper', args: [], cwd: '/' }),
    run: (_, outcome) => (helper.outcome = outcome),
    logs: tempFolder(),
    quit: () => void done.push('quit'),
    log() {},
    clock,
    timers,
  });
  return { facade, played, done, timers, helper };
}

const drained = (to?: string) => [
  `system.prepareRestart ${JSON.stringify(to ? { to } : {})}`,
  'devices.bye {"reason":"update"}',
  'stop',
];

test('an install saves drafts, stops the runtime, and then quits at once', async () => {
  const { facade, done } = setUp();
  await facade.service.check();
  await facade.service.apply();
  expect(done).toEqual([...drained('2.0.0'), 'quit']);
  expect([facade.blockFailedUpdateQuit(), facade.draining, facade.commitDrainedQuit()]).toEqual([false, true, true]);
  await expect(facade.installFile('/')).rejects.toThrow('already quitting');
});

test('the app restarts by itself only once the person has sent what they wrote outside its window', async () => {
  const { facade, played, done, timers } = setUp({ autoDownload: true });
  played.holdsWork = true;
  await facade.service.check();
  await timers.pass(60_000);
  expect(done).not.toContain('quit');
  played.holdsWork = false;
  await timers.pass(60_000);
  expect(done).toContain('quit');
});

test('without saved drafts nothing is stopped; a runtime that is gone stops no install', async () => {
  const { facade, played, done } = setUp();
  played.draftsSaved = false;
  await facade.service.check();
  await expect(facade.service.apply()).rejects.toThrow('Could not restart to update.');
  expect(done).toEqual([]);
  played.draftsSaved = true;
  played.runtimeIsThere = false;
  await facade.service.apply();
  expect(done).toEqual(['stop', 'quit']);
});

test('whoever has not sent what they wrote on a website may put the update off', async () => {
  const { facade, played, done } = setUp();
  played.mayLeave = false;
  await facade.service.check();
  expect(await facade.service.apply()).toMatchObject({
    status: 'downloaded',
    message: expect.stringContaining('sent'),
  });
  expect(done).toEqual([]);
  played.mayLeave = true;
  await facade.service.apply();
  expect(done.at(-1)).toBe('quit');
});

test('when the installer comes too late, the runtime comes back and that one quit is called off', async () => {
  const { facade, done, timers } = setUp();
  await facade.service.check();
  await facade.service.apply();
  await timers.pass(20_000);
  expect(done.at(-1)).toBe('start');
  expect([facade.blockFailedUpdateQuit(), facade.blockFailedUpdateQuit()]).toEqual([true, false]);
  expect(facade.commitDrainedQuit()).toBe(false);
});

test('a build from a file whose helper fails, or leaves the app running, brings the runtime back', async () => {
  const { facade, done, timers, helper } = setUp();
  await facade.installFile('/');
  helper.outcome?.failed(new Error('No.'));
  expect(done.splice(0)).toEqual([...drained(), 'start']);
  await facade.installFile('/');
  helper.outcome?.started();
  await timers.pass(50_000);
  expect(done).toEqual([...drained(), 'quit', 'start']);
});

test('a .deb install takes no file, and lets the runtime go on with its work', async () => {
  const { facade, done } = setUp({ password: true });
  await expect(facade.installFile('/')).rejects.toThrow('sudo apt install');
  expect(done).toEqual([expect.stringMatching(/^system\.prepareRestart \{"cancel":true,"why":".*sudo apt install/)]);
});

test('another PC hears soon what comes, and the update goes on as far as it can alone', async () => {
  const current = setUp({ offered: false });
  const apply = ({ facade }: ReturnType<typeof setUp>) =>
    hostUpdates(
      () => facade,
      () => {},
    ).apply();
  expect(await apply(current)).toMatchObject({ ok: true, status: 'current' });

  const deb = setUp({ password: true });
  expect(await apply(deb)).toMatchObject({ status: 'available', automaticInstall: false, availableVersion: '2.0.0' });
  await deb.timers.pass(3_000);
  expect(deb.facade.service.state.status).toBe('downloaded');

  const free = setUp();
  expect(await apply(free)).toMatchObject({ status: 'available', automaticInstall: true });
  await free.timers.pass(3_000);
  expect(free.done.at(-1)).toBe('quit');
});

test("only the person's own PCs hint at a newer version", async () => {
  const { facade, done } = setUp();
  const pc = { kind: 'pc', status: 'online', self: false, caps: { version: '2.0.0' } };
  const see = (more: object) => facade.deviceSeen({ ...pc, ...more } as never);
  for (const other of [{ joinedAs: 'employee' }, { personId: 'p' }, { status: 'offline' }, { self: true }]) see(other);
  expect(facade.service.state.status).toBe('idle');
  see({});
  expect(facade.service.state.status).toBe('available');
  expect(done).toEqual([]);
});
