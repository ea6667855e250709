import { join } from 'node:path';
import type { Clock } from '../common/time/clock.ts';
import type { Services } from '../runtime/services.ts';
import { buildServices } from '../runtime/start/build-services.ts';
import { shutdownSteps } from '../runtime/start/shutdown-steps.ts';
import { ensureDataFolders, makeDataPaths } from '../runtime/storage/data-paths.ts';
import { HeadlessHost } from '../runtime/storage/host/headless-host.ts';
import { projectDir } from '../scripts/folders.ts';
import { emptyMachine } from '../tests/support/empty-machine.ts';
import { memoryLog } from '../tests/support/memory-log.ts';

/** The real container on a data folder, with nothing started, for the length of `work`. */
export async function withServices<T>(
  data: string,
  work: (services: Services) => Promise<T> | T,
  clock?: Clock,
  env?: Record<string, string>,
): Promise<T> {
  const resources = join(projectDir, 'resources');
  const core = await buildServices({
    host: new HeadlessHost({ dataDir: data, resourcesDir: resources, version: '1.0.0' }),
    outside: emptyMachine(join(data, 'home'), env),
    paths: ensureDataFolders(makeDataPaths({ data, resources, workspace: join(data, 'workspace') })),
    log: memoryLog(),
    clock,
    version: '1.0.0',
    fakeEngine: true,
    launchToken: 'otl_launch-token',
  });
  try {
    return await work(core.services);
  } finally {
    for (const step of shutdownSteps(core.services)) await step.run?.(0);
  }
}
