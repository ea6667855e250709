import { unreachedText, type WorkState } from '../../../../common/records/work-state.ts';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { resumeAllWork, workState } from '../../data/work-state.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo } from '../../foundation/routes/router.ts';

export function workStopNotice(): StatusNotice | undefined {
  const state = workState.value;
  if (state?.removed || (state?.left && !state.stopped)) return removedNotice(state);
  if (!state?.stopped) return undefined;
  const from = state.stoppedFrom ? ` from ${state.stoppedFrom}` : '';
  return {
    id: 'work-stop',
    tone: 'warn',
    priority: noticePriority.workStop,
    text: state.copy
      ? 'This company was opened from a backup. Its agents, planned messages and chat bridges wait, or they would do a second time what the saved company goes on with.'
      : [`Agent work stopped${from}`, unreachedText(state)].filter(Boolean).join('. '),
    actions: canCall('work.resume') ? [{ label: 'Resume', run: resumeAllWork }] : [],
  };
}

function removedNotice({ removed, byPerson, isBack, overrules }: WorkState): StatusNotice {
  const whatIsLeft = removed
    ? 'Nobody gets what you write here any more; you can still read and export everything.'
    : 'Its chats and tasks can only be read here; your own agents, chats and to-dos go on.';
  const by = overrules
    ? pcText(` by ${overrules}. If that was not you, remove ${overrules}: this PC then goes on.`)
    : '.';
  const how = byPerson ? pcText('This PC has left the company.') : pcText(`This PC was removed from the company${by}`);
  const label = overrules && !byPerson ? 'Devices' : 'Join again';
  return {
    id: 'work-stop',
    tone: isBack ? 'info' : 'warn',
    priority: noticePriority.workStop,
    text: isBack
      ? pcText('This PC is in the company again. Restart Tamsel on it to go on there.')
      : `${how} ${whatIsLeft}`,
    actions: !isBack && canCall('remote.connect') ? [{ label, run: () => goTo.settings('devices') }] : [],
  };
}
