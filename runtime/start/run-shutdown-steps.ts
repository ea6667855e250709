import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { guardedAsync, type Log } from '../../machine/log/log.ts';

export interface ShutdownStep {
  name: string;
  /** Is told how long the whole stop may still take. */
  run(msLeft: number): unknown;
  /** Waited for even past the deadline; such a step keeps to `msLeft` by itself. */
  mustFinish?: boolean;
}

/** The desktop kills the runtime 8 s after it asked it to stop; by then the children must be gone. */
const stopDeadlineMs = 6_500;

/** Every step runs, in order. One that fails is logged; one that hangs is left behind at the deadline. */
export async function runShutdownSteps(steps: ShutdownStep[], log: Log, deadlineMs = stopDeadlineMs): Promise<void> {
  const deadline = performance.now() + deadlineMs;
  for (const { name, run, mustFinish } of steps) {
    const msLeft = Math.max(0, deadline - performance.now());
    const running = guardedAsync(log, 'shutdown step failed', () => run(msLeft), { step: name });
    if (mustFinish) await running;
    else if (!(await waitAtMost(msLeft, running))) log.warn('shutdown step cut short', { step: name });
  }
}
