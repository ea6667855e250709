import { unreachedText } from '../../../../common/records/work-state.ts';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { resumeAllWork, workState } from '../../data/work-state.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo } from '../../foundation/routes/router.ts';

export function workStopNotice(): StatusNotice | undefined {
  const state = workState.value;
  if (state?.removed)
    return removedNotice('Nobody gets what you write here any more; you can still read and export everything.');
  if (!state?.stopped)
    return state?.left
      ? removedNotice('Its chats and tasks can only be read here; your own agents, chats and to-dos go on.')
      : undefined;
  const from = state.stoppedFrom ? ` from ${state.stoppedFrom}` : '';
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: [`Agent work stopped${from}`, unreachedText(state)].filter(Boolean).join('. '),
    actions: canCall('work.resume') ? [{ label: 'Resume', run: resumeAllWork }] : [],
  };
}

function removedNotice(whatIsLeft: string): StatusNotice {
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: `This PC was removed from the company. ${whatIsLeft}`,
    actions: canCall('remote.connect') ? [{ label: 'Join again', run: () => goTo.settings('devices') }] : [],
  };
}
