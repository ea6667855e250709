import { errorText } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { DesktopLog } from '../log/desktop-log.ts';

export interface QuitStep {
  name: string;
  run(): unknown;
  timeoutMs?: number;
}

const stepMs = 5 * secondMs;
const totalMs = 20 * secondMs;

/** One after another. A step that hangs is left behind, and so is the whole run. */
export async function runQuitSteps(steps: QuitStep[], log: Pick<DesktopLog, 'line'>, limitMs = totalMs): Promise<void> {
  if (!(await waitAtMost(limitMs, runAll(steps, log)))) log.line('shutdown did not finish in time; quitting anyway');
}

async function runAll(steps: QuitStep[], log: Pick<DesktopLog, 'line'>): Promise<void> {
  for (const { name, run, timeoutMs = stepMs } of steps) {
    try {
      const running = (async () => run())();
      if (!(await waitAtMost(timeoutMs, running))) log.line(`shutdown step "${name}" timed out`);
    } catch (error) {
      log.line(`shutdown step "${name}" failed: ${errorText(error) || 'error'}`);
    }
  }
}
