import { setTimeout as sleep } from 'node:timers/promises';
import { OstrelError } from '../../../common/errors.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import type { WaitCondition, WaitResult } from './wait-condition.ts';

/** How far a check that hangs may run past the time-out. */
const overrunMs = 15_000;

/** Without a condition it sleeps the time. A check that times out counts as not met; any other failure ends the wait. */
export async function awaitCondition(
  condition: WaitCondition | undefined,
  { timeoutMs, signal }: { timeoutMs: number; signal: AbortSignal },
): Promise<WaitResult> {
  const start = performance.now();
  const elapsed = () => performance.now() - start;
  const overrun = new AbortController();
  const timer = setTimeout(() => overrun.abort(), timeoutMs + overrunMs).unref();
  const ended = AbortSignal.any([signal, overrun.signal]);
  try {
    const seen = await raceAbort(
      ended,
      watch(condition, () => timeoutMs - elapsed(), ended),
    );
    return { met: seen !== undefined, afterMs: elapsed(), seen: seen ?? condition?.instead?.() };
  } catch (error) {
    signal.throwIfAborted();
    if (overrun.signal.aborted) return { met: false, afterMs: elapsed(), seen: condition?.instead?.() };
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

async function watch(condition: WaitCondition | undefined, msLeft: () => number, signal: AbortSignal) {
  if (!condition) return sleep(msLeft(), undefined, { signal });
  for (;;) {
    const before = msLeft();
    const seen = await unlessTimedOut(() =>
      'check' in condition ? condition.check(signal) : condition.until(signal, Math.min(before, condition.maxMs)),
    );
    if (seen !== undefined || msLeft() <= 0) return seen;
    if ('check' in condition) await sleep(Math.min(condition.everyMs, msLeft()), undefined, { signal });
    // A watcher that gives up early would only give up again.
    else if (before <= condition.maxMs || before - msLeft() < condition.maxMs / 2) return undefined;
  }
}

async function unlessTimedOut<T>(check: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await check();
  } catch (error) {
    if (error instanceof OstrelError && error.code === 'timeout') return undefined;
    throw error;
  }
}
