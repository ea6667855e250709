// Waiting for a job that a provider has taken. Only steps that cost nothing are repeated here.

import { setTimeout as sleep } from 'node:timers/promises';
import { OstrelError } from '../../../../common/errors.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { CallPhase } from '../http/error-marks.ts';
import { errorPhase, phaseDetails, stoppedError } from '../http/error-marks.ts';
import type { ProviderCallContext } from '../http/provider-request.ts';

const firstPollMs = 500;
const longestPollMs = 8 * secondMs;
const toleratedFailures = 3;

async function waitWithinDeadline(
  call: ProviderCallContext,
  delayMs: number,
  what: string,
  phase: CallPhase = 'sent',
): Promise<void> {
  const { signal, deadlineMs, clock } = call;
  const leftMs = deadlineMs - clock.now();
  if (signal?.aborted) throw stoppedError(phase);
  if (leftMs <= 0) {
    throw new OstrelError('timeout', `${what} took longer than the time allowed; the provider may still finish it.`, {
      details: phaseDetails(phase),
    });
  }
  await sleep(Math.min(delayMs, leftMs), undefined, { signal, ref: false }).catch(() => {
    throw stoppedError(phase);
  });
}

export async function retryOnceIfTransient<T>(
  call: ProviderCallContext,
  what: string,
  step: () => Promise<T>,
  phase: CallPhase = 'answered',
): Promise<T> {
  try {
    return await step();
  } catch (error) {
    if (!isTransient(error)) throw error;
    await waitWithinDeadline(call, secondMs, what, phase);
    return step();
  }
}

export async function pollUntilDone<T>(
  call: ProviderCallContext,
  what: string,
  poll: () => Promise<T | undefined>,
): Promise<T> {
  for (let delayMs = firstPollMs, failures = 0; ; delayMs = Math.min(longestPollMs, Math.round(delayMs * 1.6))) {
    try {
      const done = await poll();
      if (done !== undefined) return done;
      failures = 0;
    } catch (error) {
      if (!isTransient(error) || ++failures > toleratedFailures) throw error;
    }
    await waitWithinDeadline(call, delayMs, what);
  }
}

function isTransient(error: unknown): boolean {
  return error instanceof OstrelError && ['unavailable', 'rate_limited'].includes(error.code) && !errorPhase(error);
}
