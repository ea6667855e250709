import { signal } from '@preact/signals';
import { unreachedText, type WorkState } from '../../../../common/records/work-state.ts';
import { isPaused } from '../../../../common/tasks/task-state.ts';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { putTask, taskRecords } from '../../data/tasks/task-store.ts';
import { resumeAllWork, workState, workStopped } from '../../data/work-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';

const leftPausedKey = 'ot.leftPaused';
/** Of the tasks that the person left paused in this browser, when the last one was. */
const leftPaused = signal(Number(readLocal(leftPausedKey) ?? 0));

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

/** The tasks that were paused with all agent work, until the person lets them go on or leaves them so. */
export function heldTasksNotice(): StatusNotice | undefined {
  if (workStopped.value !== false || !canCall('work.resume')) return undefined;
  const held = taskRecords.list.value.filter(
    (task) => isPaused(task) && task.waitingOn?.byStop && task.waitingOn.since > leftPaused.value,
  );
  const [first, another] = held;
  if (!first) return undefined;
  const goOn = async () => {
    for (const { id } of held) putTask(await rpc.call('tasks.update', { id, patch: { status: 'open' } }));
  };
  return {
    id: 'held-tasks',
    tone: 'info',
    priority: noticePriority.setup,
    text: another
      ? `${held.length} tasks are still paused since the stop`
      : `Still paused since the stop: ${first.title}`,
    actions: [{ label: 'Go on', primary: true, run: () => runOrNotify(goOn, 'Could not resume') }],
    onDismiss() {
      leftPaused.value = Math.max(...held.map(({ waitingOn }) => waitingOn?.since ?? 0));
      writeLocal(leftPausedKey, String(leftPaused.value));
    },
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
