import type { Power } from '../../platform/services.ts';
import type { DesktopLog } from '../log/desktop-log.ts';

interface SessionEnd {
  power: Pick<Power, 'onEvent'>;
  /** Notes that the system ended the app. */
  record(): void;
  /** Tells other devices, through the runtime. */
  bye(reason: 'session-end'): Promise<unknown>;
  log: Pick<DesktopLog, 'line'>;
}

/** The person restarts or shuts down the PC, or signs out: there may be no time for a quit. */
export function watchSessionEnd({ power, record, bye, log }: SessionEnd): () => void {
  return power.onEvent((event) => {
    if (event !== 'shutdown') return;
    record();
    log.line('the system ends the session (restart, shutdown or sign-out)');
    void bye('session-end').catch(() => {});
  });
}
