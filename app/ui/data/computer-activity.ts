import type { ComputerState } from '../../../common/records/computer-state.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { pcText } from '../foundation/pc-text.ts';
import { followedState } from './followed-state.ts';

const { state, take, watch } = followedState('computer.activity', () => rpc.call('computer.activity'));

/** What agents do at the PC's screen, mouse and keys. */
export const computerActivity = state;
export const watchComputerActivity = watch;

export async function stopComputerUse(): Promise<void> {
  await runOrNotify(() => rpc.call('computer.stop').then(take), 'Computer use was not stopped');
}

export async function resumeComputerUse(): Promise<void> {
  await runOrNotify(() => rpc.call('computer.resume').then(take), 'Computer use was not resumed');
}

/** "Cody is using this PC · Click at 3,4" */
export function computerUseText({ agent, summary }: ComputerState): string {
  return `${agent || 'An agent'} ${pcText('is using this PC')}${summary ? ` · ${summary}` : ''}`;
}
