import { onTestFinished, vi } from 'vitest';

/** Timers and `performance.now` move only through `vi.advanceTimersByTime`, until the running test ends. */
export function useFakeTimers(): void {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}
