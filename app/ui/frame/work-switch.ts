import type { IconName } from '../controls/icon-names.ts';
import { resumeAllWork, stopAllWork, workState, workStopped } from '../data/work-state.ts';
import { canCall } from '../foundation/link/session.ts';

/** What the person can do to all agent work now: stop it, or resume it. */
export function workSwitch(): { id: string; label: string; icon: IconName; run(): Promise<void> } | false {
  if (workStopped.value === undefined || workState.value?.removed) return false;
  return workStopped.value
    ? canCall('work.resume') && {
        id: 'a:work-resume',
        label: 'Resume agent work',
        icon: 'arrow-clockwise',
        run: resumeAllWork,
      }
    : canCall('work.stop') && {
        id: 'a:work-stop',
        label: 'Stop all agent work',
        icon: 'stop-circle',
        run: stopAllWork,
      };
}
