import { computed } from '@preact/signals';
import { goesOnTexts } from '../../../common/records/work-state.ts';
import { runOrNotify, showToast } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { followedState } from './followed-state.ts';

const { state, take, watch } = followedState('work.state', () => rpc.call('work.state'));

export const workState = state;
export const workStopped = computed(() => workState.value?.stopped);
export const watchWorkState = watch;

export async function stopAllWork(): Promise<void> {
  const done = await runOrNotify(() => rpc.call('work.stop'), 'Agent work was not stopped');
  if (!done) return;
  take(done);
  const { alsoStopped, goOn } = done;
  if (goOn) showToast({ ...goesOnTexts(goOn, done), tone: 'error' }, 0);
  if (alsoStopped) showToast({ title: `Also stopped: ${alsoStopped.join(', ')}`, body: 'Resume it in its own window' });
}

export async function resumeAllWork(): Promise<void> {
  await runOrNotify(() => rpc.call('work.resume').then(take), 'Agent work was not resumed');
}
