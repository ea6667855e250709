import type { RepairProblem } from '../../common/records/repair-state.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { BootState } from '../server/boot/boot-state.ts';
import { type RepairHandle, startRepair } from './start-repair.ts';
import { type RuntimeHandle, type StartOptions, startRuntime } from './start-runtime.ts';

/** A start that has run so long did not fail. */
const stableAfterMs = minuteMs;

/**
 * How the desktop app starts a company. One that cannot come up is there to be repaired; a failure that may pass is
 * thrown, so that the app tries again. `reported` is what the app itself has found, such as a shut keyring.
 */
export async function startOrRepair(
  options: StartOptions,
  reported?: RepairProblem,
): Promise<RuntimeHandle | RepairHandle> {
  const { dataDir, version } = options;
  const journal = new BootState(dataDir);
  const problem = journal.diskProblem(version) ?? reported ?? journal.begin(version).problem;
  if (problem) return startRepair(options, journal, problem);
  try {
    return recorded(await startRuntime(options), journal);
  } catch (error) {
    const found = journal.failed(error, version);
    if (found) return startRepair(options, journal, found);
    throw error;
  }
}

function recorded(runtime: RuntimeHandle, journal: BootState): RuntimeHandle {
  journal.up();
  const timer = unrefTimers.set(() => journal.stable(), stableAfterMs);
  return {
    ...runtime,
    async shutdown(reason) {
      unrefTimers.clear(timer);
      await runtime.shutdown(reason);
      journal.stopped();
    },
  };
}
