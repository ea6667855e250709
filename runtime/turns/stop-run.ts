import { stageOfRun } from '../../common/records/run.ts';
import type { Services } from '../services.ts';
import { endBegunWork } from '../work-stop/end-stopped-work.ts';
import type { Stop } from './journal/why-ended.ts';

/**
 * Stops a run on this PC, or if it has failed, the next try of its work. "ended": it exists but was not running here. Nothing:
 * it is unknown here. `held`: the next try waits for whoever stopped it.
 */
export async function stopRun(
  services: Services,
  runId: string,
  stop: Stop,
  held = false,
): Promise<'stopped' | 'ended' | undefined> {
  const { turns, runs } = services;
  const run = runs.get(runId);
  const live =
    (run && stageOfRun(run) === 'goes on') ||
    turns.left.has(runId) ||
    turns.activity().some((entry) => entry.runId === runId && !entry.deviceId);
  const hadBegun = run !== undefined && !held && !run.splitId && endBegunWork(services, { run });
  if (!live) return run && (hadBegun ? 'stopped' : 'ended');
  return (await turns.cancelRun(runId, stop)) ? 'stopped' : 'ended';
}
