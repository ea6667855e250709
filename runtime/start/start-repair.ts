import type { RepairProblem } from '../../common/records/repair-state.ts';
import { RuntimeLog } from '../../machine/log/runtime-log.ts';
import type { BootState } from '../server/boot/boot-state.ts';
import { RepairDoor } from '../server/repair/repair-door.ts';
import { RepairMode } from '../server/repair/repair-mode.ts';
import { makeDataPaths } from '../storage/data-paths.ts';
import type { RuntimeHandle, StartOptions } from './start-runtime.ts';

export type RepairHandle = Pick<RuntimeHandle, 'attach' | 'shutdown'>;

/**
 * In place of a company that does not start: the repair methods, and nothing that the failed start has used. The data
 * file stays shut.
 */
export function startRepair(options: StartOptions, journal: BootState, problem: RepairProblem): RepairHandle {
  const { host, outside } = options;
  const paths = makeDataPaths({ data: options.dataDir, resources: options.resourcesDir });
  const log = new RuntimeLog({ dir: paths.logs, console: options.consoleLog });
  log.warn('runtime starts in repair mode', { code: problem.code });
  const repair = new RepairMode({ dataDir: paths.data, host, outside, journal, log, problem });
  const door = new RepairDoor(repair, log);
  return {
    attach: (connection) => door.attach(connection),
    async shutdown(reason) {
      log.info('repair mode ends', { reason });
      repair.stop();
      door.close();
      log.close();
    },
  };
}
