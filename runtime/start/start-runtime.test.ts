import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { dayMs } from '../../common/time/durations.ts';
import { FakeHost } from '../../fakes/fake-host.ts';
import { resourcesDir } from '../../scripts/folders.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { emptyMachine } from '../../tests/support/empty-machine.ts';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { callPersonHere } from '../calls/log/call-person.ts';
import { EngineRegistry } from '../engines/engine-registry.ts';
import { FakeEngine } from '../engines/fake/fake-engine.ts';
import { ChatService } from '../org/chats/chat-service.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { currentSchema } from '../storage/data-file/schema-version.ts';
import { databaseFile } from '../storage/data-paths.ts';
import { readInstall } from '../storage/installs/install-record.ts';
import { DataFolderWatcher } from '../storage/watcher/data-folder-watcher.ts';
import { startOrRestore } from './start-or-restore.ts';
import { startRuntime } from './start-runtime.ts';

async function start(app: { start?: string } = {}, dataDir = tempFolder(), begin = startRuntime) {
  const runtime = await begin({
    host: new FakeHost({ dataDir, resourcesDir, ...app }),
    outside: emptyMachine(tempFolder()),
    dataDir,
    resourcesDir,
    staticDir: dataDir,
    workspaceDir: join(dataDir, 'workspace'),
    port: 0,
    version: '1.0.0',
    launchToken: 'otl_launch',
    personToken: 'otl_person',
    fakeEngine: true,
    consoleLog: false,
  });
  onTestFinished(() => runtime.shutdown('test'));
  return runtime;
}

test('the desktop waits longer for a start that upgrades the data', async () => {
  const dataDir = tempFolder();
  databaseAt(currentSchema - 1, databaseFile({ data: dataDir })).close();
  const { services } = await start({}, dataDir);
  expect((services.host as FakeHost).requests).toEqual([['extendBoot', 'restore']]);
});

test('a start without a window says why a backup could not be put in place', async () => {
  const dataDir = tempFolder();
  const company = await start({}, dataDir);
  await company.network.extras.portability.backup();
  await company.shutdown('test');
  for (const ending of ['-wal', '-shm']) rmSync(databaseFile({ data: dataDir }) + ending, { force: true });
  writeFileSync(databaseFile({ data: dataDir }), 'no database'.repeat(1000));

  const { mkdir } = fs;
  const full = (path: string, ...rest: []) =>
    path.includes('skills') ? Promise.reject(Object.assign(new Error(), { code: 'ENOSPC' })) : mkdir(path, ...rest);
  const use = (now: unknown) => {
    Object.assign(fs, { mkdir: now });
    syncBuiltinESMExports();
  };
  use(full);
  onTestFinished(() => use(mkdir));
  const restoring = start({}, dataDir, (options) => startOrRestore({ ...options, restore: true }));
  await expect(restoring).rejects.toThrow('The backup could not be put in place: There is not enough free disk space.');
});

test('a PC that joins a company gets no organisation of its own', async () => {
  const { services } = await start({ start: 'join' });
  expect(services.agents.list()).toEqual([]);
});

test('a start clears away what a killed writer left', async () => {
  const dataDir = tempFolder();
  const left = join(dataDir, 'settings.json.77.tmp');
  writeFileSync(left, '{');
  await start({}, dataDir);
  expect(existsSync(left)).toBe(false);
});

test('a service that cannot be built takes the earlier ones down with it, and the log says why', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(ChatService.prototype, 'ensureCompanyRoom').mockImplementation(() => {
    throw new Error('disk full');
  });
  const watcherStop = vi.spyOn(DataFolderWatcher.prototype, 'stop');
  const dataDir = tempFolder();

  await expect(start({}, dataDir)).rejects.toThrow('disk full');

  expect([watcherStop.mock.calls.length, existsSync(join(dataDir, 'ostrel.db-wal'))]).toEqual([1, false]);
  const problems = readFileSync(join(dataDir, 'logs', 'runtime.log'), 'utf8').match(/"level":"(warn|error)".*/g);
  expect(problems).toEqual([expect.stringMatching(/runtime failed to start.*disk full/)]);
});

test('the stop runs once and leaves no child behind, not even one that ignores it', async () => {
  const runtime = await start();
  const stubborn = 'process.on("SIGTERM", () => {}); console.log("up"); setInterval(() => {}, 1000)';
  const lease = runtime.services.supervisor.spawn({
    owner: 'test',
    kind: 'light',
    command: process.execPath,
    args: ['-e', stubborn],
  });
  await once(lease.child.stdout!, 'data');

  const stop = runtime.shutdown('first');
  expect(runtime.shutdown('second')).toBe(stop);
  await stop;
  expect(() => process.kill(lease.pid!, 0)).toThrow(/ESRCH/);
});

test('the restart for an update is on record until it is called off', async () => {
  const { network, services } = await start();
  await network.extras.system.prepareRestart(false, '2.0.0');
  expect(readInstall(services)).toMatchObject({ from: '1.0.0', to: '2.0.0', pid: process.pid });
  await network.extras.system.prepareRestart(true);
  expect(readInstall(services)).toBeUndefined();
});

test('an update cuts nobody off who talks to an agent on the phone or uses its browser from there', async () => {
  const { network, services } = await start();
  const readiness = () => network.extras.system.restartReadiness();
  const [agent] = services.agents.list();
  const chatId = openDirectChat(services, humanId, agent!.id);
  expect(readiness()).toEqual({ ready: true, reasons: [] });

  const seat = { key: 'dev_phone', name: 'Phone', personId: callPersonHere(services) };
  const callId = services.calls.log.start(chatId, seat, new AbortController().signal);
  expect(readiness()).toEqual({ ready: false, reasons: ['1 call is running'] });
  services.calls.log.end(callId);
  services.browsers.agents = () => [agent!.id];
  services.browsers.takeovers.start(agent!.id);
  expect(readiness()).toEqual({ ready: false, reasons: ["1 agent's browser is in use"] });
  services.browsers.agents = () => [];

  const guest = { name: 'files.read', args: { path: 'notes.md' }, agentId: '2.1.1' };
  const step = services.tools.callAsGuest(guest, { kind: 'pc', id: 'dev_laptop', name: 'Laptop' }, AbortSignal.abort());
  expect(readiness()).toEqual({ ready: false, reasons: ['1 step of another PC is running'] });
  await step.catch(() => {});
  expect(readiness().ready).toBe(true);
});

test('a company without work calls a model only for what is scheduled', async () => {
  useFakeTimers({
    now: Date.UTC(2026, 2, 2, 9),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  const { services } = await start();
  const engine = new FakeEngine(() => ({ text: 'Watered. <idle/>', stop: 'done' }));
  services.engines = new EngineRegistry({ fake: () => engine });
  const ownerId = services.agents.list()[0]!.id;
  const spec = { cron: '0 8 * * *', tz: 'UTC' };
  services.scheduler.create({ ownerId, kind: 'reminder', title: 'Water the plants', spec });

  await vi.advanceTimersByTimeAsync(3 * dayMs);

  const woken = expect.objectContaining({
    text: expect.stringMatching(/^I am awake again for my note .*Water the plants/),
  });
  expect(engine.turns.map(({ input }) => input.at(-1))).toEqual([woken, woken, woken]);
});
