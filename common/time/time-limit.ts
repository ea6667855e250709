import { secondMs } from './durations.ts';
import { unrefTimers } from './timers.ts';

const helperTimeoutMs = 90 * secondMs;

/**
 * Fires with the caller's signal, or with a `TimeoutError` after `ms`. It has a timer of its own because Node may
 * collect an `AbortSignal.timeout` that only a joined signal refers to, which then never fires.
 */
export function timeLimit(ms: number, signal?: AbortSignal, message = `no answer within ${ms} ms`): AbortSignal {
  const limit = new AbortController();
  unrefTimers.set(() => limit.abort(new DOMException(message, 'TimeoutError')), Math.max(1, Math.round(ms)));
  return signal ? AbortSignal.any([signal, limit.signal]) : limit.signal;
}

export function isTimedOut({ aborted, reason }: AbortSignal): boolean {
  return aborted && reason?.name === 'TimeoutError';
}

export function isPositive(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}

/** `timeoutMs` is the runner's own limit, `deadlineMs` that of one call. With neither, a call has 90 s. */
export function helperDeadline(timeoutMs: number | undefined, signal?: AbortSignal, deadlineMs?: number): AbortSignal {
  const ms = isPositive(deadlineMs) ? Math.min(timeoutMs ?? deadlineMs, deadlineMs) : (timeoutMs ?? helperTimeoutMs);
  return timeLimit(ms, signal);
}
