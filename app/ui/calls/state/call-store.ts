import { computed, signal } from '@preact/signals';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { liveList } from '../../data/live-list.ts';

/** This window has left them, and they only wait for what the person said last. */
const leaving = new Set<string>();

/** The calls that ring or run for this person. */
export const liveCalls = liveList({
  method: 'calls.live',
  read: ({ calls }) => calls.filter(({ callId }) => !leaving.has(callId)).map((call) => ({ id: call.callId, ...call })),
  replace: ['calls.live'],
});

export const callStates = signal<ReadonlyMap<string, LiveCallState>>(new Map());
export const callStateList = computed(() => [...callStates.value.values()]);

/** The call whose whole view is open. */
export const openCallView = signal<string | undefined>(undefined);
/** The chat that is to be called as soon as it is shown. */
export const callRequest = signal<string | undefined>(undefined);

export function liveCallIn(chatId: string) {
  return liveCalls.items.value.find(({ conversationId }) => conversationId === chatId);
}

/** Until then the call is not offered anew. Others may go on in it. */
export async function hideCallIn(chatId: string, until: Promise<unknown>): Promise<void> {
  const call = liveCallIn(chatId);
  if (!call) return;
  leaving.add(call.callId);
  liveCalls.drop(call.callId);
  await until;
  leaving.delete(call.callId);
  await liveCalls.reload();
}

export function callInChat(chatId: string): LiveCallState | undefined {
  return callStateList.value.find(
    ({ conversationId, state }) => conversationId === chatId && (state === 'running' || state === 'ringing'),
  );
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
