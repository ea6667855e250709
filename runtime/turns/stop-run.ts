import type { Services } from '../services.ts';

/** Stops a run on this PC. "ended": it exists but was not running here. Nothing: it is unknown here. */
export async function stopRun({ turns, runs }: Services, runId: string): Promise<'stopped' | 'ended' | undefined> {
  const run = runs.get(runId);
  const live =
    run?.status === 'running' ||
    run?.status === 'queued' ||
    turns.activity().some((entry) => entry.runId === runId && !entry.deviceId);
  if (!live) return run && 'ended';
  return (await turns.cancelRun(runId)) ? 'stopped' : 'ended';
}
