import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { FakeHost } from '../../../fakes/fake-host.ts';
import { resourcesDir } from '../../../scripts/folders.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { readInstall } from '../notices/install-record.ts';
import { startRuntime } from './start-runtime.ts';

async function start(app: { start?: string } = {}) {
  const dataDir = tempFolder();
  const runtime = await startRuntime({
    host: new FakeHost({ dataDir, resourcesDir, ...app }),
    dataDir,
    resourcesDir,
    staticDir: dataDir,
    workspaceDir: dataDir,
    port: 0,
    version: '1.0.0',
    launchToken: 'launch',
    personToken: 'person',
    fakeEngine: true,
    consoleLog: false,
  });
  onTestFinished(() => runtime.shutdown('test'));
  return runtime;
}

test('a PC that joins a company gets no organisation of its own', async () => {
  const { services } = await start({ start: 'join' });
  expect(services.org.list()).toEqual([]);
});

test('the stop runs once and leaves no child behind, not even one that ignores it', async () => {
  const runtime = await start();
  const stubborn = 'process.on("SIGTERM", () => {}); console.log("up"); setInterval(() => {}, 1000)';
  const lease = runtime.core.supervisor.spawn({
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
