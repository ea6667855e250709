import { join } from 'node:path';
import type { FakeHost } from '../../fakes/fake-host.ts';
import type { Environment } from '../../runtime/outside/addresses.ts';
import { outsideOf } from '../../runtime/outside/outside.ts';
import type { StartOptions } from '../../runtime/start/start-runtime.ts';
import { distDir } from '../../scripts/folders.ts';
import { emptyEnvironment } from './empty-machine.ts';

/** For a runtime in the test's own process, under a host that plays the desktop app. */
export function desktopOptions(host: FakeHost, env: Environment = {}): StartOptions {
  const { dataDir, resourcesDir } = host.app;
  const home = join(dataDir, '.home');
  return {
    dataDir,
    workspaceDir: join(dataDir, 'workspace'),
    resourcesDir,
    staticDir: join(distDir, 'ui'),
    port: 0,
    peer: 'off',
    fakeEngine: true,
    consoleLog: false,
    host,
    outside: outsideOf(emptyEnvironment(home, env), home),
    version: '1.0.0',
    launchToken: 'otl_launch-token',
    personToken: 'otl_person-token',
  };
}
