import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { SelfUpdatingCli, UpdateOutcome } from './update-coding-cli.ts';
import { selfUpdatingClis } from './update-coding-cli.ts';

const firstAfterMs = 2 * minuteMs;
const retryMs = 10 * minuteMs;
const everyMs = 6 * hourMs;

/** Gives the function that stops the updates. */
export function scheduleCliUpdates(
  update: (provider: SelfUpdatingCli) => Promise<UpdateOutcome>,
  timers: Timers = unrefTimers,
): () => void {
  const planned = new Map<SelfUpdatingCli, unknown>();
  let stopped = false;

  function plan(provider: SelfUpdatingCli, ms: number): void {
    const run = async () => {
      const outcome = await update(provider).catch(() => 'failed');
      plan(provider, outcome === 'busy' || outcome === 'unused' ? retryMs : everyMs);
    };
    if (!stopped) planned.set(provider, timers.set(run, ms));
  }

  for (const provider of selfUpdatingClis) plan(provider, firstAfterMs);
  return () => {
    stopped = true;
    for (const timer of planned.values()) timers.clear(timer);
  };
}
