import { computed, effect, signal } from '@preact/signals';
import type { WorkState } from '../../../common/records/work-state.ts';
import { together } from '../controls/listen.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** Null until the runtime has told it. */
export const workState = signal<WorkState | null>(null);
export const workStopped = computed(() => workState.value?.stopped);

export function watchWorkState(): () => void {
  const readable = computed(() => rpc.isOpen && canCall('work.state'));
  return together(
    rpc.on('work.state', takeWorkState),
    effect(() => {
      if (readable.value) rpc.call('work.state').then(takeWorkState, () => {});
    }),
  );
}

export async function stopAllWork(): Promise<void> {
  await runOrNotify(() => rpc.call('work.stop').then(takeWorkState), 'Agent work was not stopped');
}

export async function resumeAllWork(): Promise<void> {
  await runOrNotify(() => rpc.call('work.resume').then(takeWorkState), 'Agent work was not resumed');
}

/** An answer may be older than an event that overtook it. */
function takeWorkState(state: WorkState): void {
  if (state.at >= (workState.peek()?.at ?? 0)) workState.value = state;
}
