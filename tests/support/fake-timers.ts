import { onTestFinished, vi } from 'vitest';

/** Timers and `performance.now` move only through `vi.advanceTimersByTime`, until the running test ends. */
export function useFakeTimers(options?: Parameters<typeof vi.useFakeTimers>[0]): void {
  vi.useFakeTimers(options);
  onTestFinished(() => void vi.useRealTimers());
}
