import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { resumeAllWork, workState } from '../../data/work-state.ts';
import { canCall } from '../../foundation/link/session.ts';

export function workStopNotice(): StatusNotice | undefined {
  const state = workState.value;
  if (!state?.stopped) return undefined;
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: state.stoppedFrom ? `Agent work stopped from ${state.stoppedFrom}` : 'Agent work stopped',
    actions: canCall('work.resume') ? [{ label: 'Resume', run: resumeAllWork }] : [],
  };
}
