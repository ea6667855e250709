import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { resumeAllWork, workState } from '../../data/work-state.ts';
import { canCall } from '../../foundation/link/session.ts';

export function workStopNotice(): StatusNotice | undefined {
  const state = workState.value;
  if (!state?.stopped) return undefined;
  if (state.removed)
    return {
      id: 'work-stop',
      tone: 'warn',
      priority: noticePriority.workStop,
      text: 'This PC was removed from the company. No agent works here any more; you can still read and export everything.',
    };
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: state.stoppedFrom ? `Agent work stopped from ${state.stoppedFrom}` : 'Agent work stopped',
    actions: canCall('work.resume') ? [{ label: 'Resume', run: resumeAllWork }] : [],
  };
}
