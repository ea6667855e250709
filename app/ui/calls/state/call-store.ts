import { computed, signal } from '@preact/signals';
import { isCallOpen } from '../../../../common/calls/call-state.ts';
import type { ListedCall, LiveCallState } from '../../../../common/records/call.ts';
import { liveList } from '../../data/live-list.ts';

/** The calls that ring or run for this person. */
export const liveCalls = liveList({
  method: 'calls.live',
  read: ({ calls }) => calls.map((call) => ({ id: call.callId, ...call })),
  replace: ['calls.live'],
});

export const callStates = signal<ReadonlyMap<string, LiveCallState>>(new Map());
export const callStateList = computed(() => [...callStates.value.values()]);

/** The call whose whole view is open. */
export const openCallView = signal<string | undefined>(undefined);
/** The chat that is to be called as soon as it is shown. */
export const callRequest = signal<string | undefined>(undefined);

/** The person has hung up here, and these calls only wait for their last words. */
const leaving = signal<readonly string[]>([]);

/** Those that the person may take up. */
export function offeredCalls(): ListedCall[] {
  return liveCalls.items.value.filter(({ callId }) => !leaving.value.includes(callId));
}

export function liveCallIn(chatId: string): ListedCall | undefined {
  return offeredCalls().find(({ conversationId }) => conversationId === chatId);
}

/** Until then the chat's call is not offered anew. Others may go on in it. */
export async function leaveCallIn(chatId: string, until: Promise<unknown>): Promise<void> {
  const { callId } = liveCallIn(chatId) ?? {};
  if (!callId) return;
  leaving.value = [...leaving.peek(), callId];
  await until;
  leaving.value = leaving.peek().filter((id) => id !== callId);
}

export function callInChat(chatId: string): LiveCallState | undefined {
  return callStateList.value.find(({ conversationId, state }) => conversationId === chatId && isCallOpen(state));
}

/** An answer that comes late never takes the place of newer news. */
export function applyCallState(state: LiveCallState): void {
  const known = callStates.peek().get(state.callId);
  if (known && known.seq > state.seq) return;
  callStates.value = new Map(callStates.peek()).set(state.callId, state);
}

export function dropCallState(callId: string): void {
  if (!callStates.peek().has(callId)) return;
  const left = new Map(callStates.peek());
  left.delete(callId);
  callStates.value = left;
}
