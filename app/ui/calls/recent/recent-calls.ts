import { computed, effect, signal } from '@preact/signals';
import { callStateAt } from '../../../../common/calls/call-state.ts';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import { missedCallsTag } from '../../../../common/notices.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { callErrorText } from '../state/call-errors.ts';
import { liveCalls } from '../state/call-store.ts';

const seenKey = 'ot.callsSeenAt';

/** The newest first; none before they were read. */
export const recentCallList = signal<readonly RecentCall[] | undefined>(undefined);
/** Why they could not be read. */
export const recentCallsNote = signal<string | undefined>(undefined);
/** What was missed before this moment is known to the person. */
export const callsSeenAt = signal(readSeenAt());

export const unseenMissedCount = computed(
  () => recentCallList.value?.filter((call) => isUnseenMissed(call, callsSeenAt.value)).length ?? 0,
);

let loading: Promise<void> | undefined;
let again = false;

/** However often it is asked during a load, one more follows. */
export async function reloadRecentCalls(): Promise<void> {
  again = true;
  loading ??= load();
  await loading;
}

async function load(): Promise<void> {
  do {
    again = false;
    try {
      recentCallList.value = (await rpc.call('calls.recent', { limit: 100 })).calls;
      recentCallsNote.value = undefined;
    } catch (error) {
      recentCallList.value ??= [];
      recentCallsNote.value = callErrorText(error);
    }
  } while (again);
  loading = undefined;
}

let follows = false;

/** Reads them again whenever a call begins, ends or changes its state, for the life of the page. */
export function followRecentCalls(): void {
  if (follows) return;
  follows = true;
  liveCalls.hold();
  let known: string | undefined;
  effect(() => {
    const key = liveCalls.items.value.map(({ callId, state }) => `${callId}:${state}`).join();
    if (key === known) return;
    known = key;
    void reloadRecentCalls();
  });
  // Of a call that rang in vain meanwhile, the live ones know nothing.
  rpc.onOpen(() => void reloadRecentCalls());
  rpc.on('notify', (notice) => {
    if (notice.kind !== 'call' && notice.tag === missedCallsTag) void reloadRecentCalls();
  });
}

/** It ran when the PC that holds it was last in reach. */
export function isCallLost(id: string): boolean {
  return recentCallList.value?.some(({ callId, lost }) => callId === id && lost) === true;
}

export function markCallsSeen(): void {
  callsSeenAt.value = Date.now();
  writeLocal(seenKey, String(callsSeenAt.peek()));
}

export function isUnseenMissed(call: RecentCall, seenAt: number): boolean {
  return call.startedAt > seenAt && callStateAt(call, Date.now()) === 'missed';
}

function readSeenAt(): number {
  const stored = Number(readLocal(seenKey));
  if (stored > 0) return stored;
  const now = Date.now();
  writeLocal(seenKey, String(now));
  return now;
}
