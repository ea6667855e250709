import { unreachedText } from '../../../../common/records/work-state.ts';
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
      text: 'This PC was removed from the company. Nobody gets what you write here any more; you can still read and export everything.',
    };
  const from = state.stoppedFrom ? ` from ${state.stoppedFrom}` : '';
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: [`Agent work stopped${from}`, unreachedText(state)].filter(Boolean).join('. '),
    actions: canCall('work.resume') ? [{ label: 'Resume', run: resumeAllWork }] : [],
  };
}
