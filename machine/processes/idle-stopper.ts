import { minuteMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';

export interface IdleStopper {
  /** No idle time passes until the returned function is called. */
  hold(): () => void;
  touch(): void;
  /** Drops the pending timer without stopping anything. */
  clear(): void;
  readonly busy: boolean;
}

interface IdleOptions {
  idleMs: number;
  timers: Timers;
  stop(): void;
  /** Asked when the time is up; true grants another full idle time. */
  busy?(): boolean;
}

export function idleStopper({ idleMs, timers, stop, busy }: IdleOptions): IdleStopper {
  let holds = 0;
  let timer: unknown;

  function clear(): void {
    timers.clear(timer);
    timer = undefined;
  }

  function touch(): void {
    clear();
    if (holds === 0) timer = timers.set(() => (busy?.() ? touch() : stop()), idleMs);
  }

  function hold(): () => void {
    let held = true;
    holds++;
    clear();
    return () => {
      if (!held) return;
      held = false;
      holds--;
      touch();
    };
  }

  return {
    hold,
    touch,
    clear,
    get busy() {
      return holds > 0;
    },
  };
}

export function stopWhenIdle(idleMs: number | undefined, stop: () => void): IdleStopper {
  return idleStopper({ idleMs: idleMs ?? 10 * minuteMs, timers: unrefTimers, stop });
}
