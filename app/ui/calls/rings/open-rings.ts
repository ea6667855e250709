import { computed, signal } from '@preact/signals';
import type { ListedCall } from '../../../../common/records/call.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { liveCalls } from '../state/call-store.ts';

/** The rings that the person took or turned away in this window. */
const answered = signal<readonly string[]>([]);

/** What rings and has no answer from here yet: the card shows it, and the tone sounds for it. */
export const openRings = computed(() =>
  liveCalls.items.value.filter(
    (call) =>
      call.state === 'ringing' && !answered.value.includes(ringKey(call)) && !isVoiceActive(call.conversationId),
  ),
);

export function answerRing(ring: ListedCall): void {
  answered.value = [...answered.value, ringKey(ring)];
}

/** Somebody may be rung into the same running call again. */
function ringKey({ callId, until }: ListedCall): string {
  return `${callId} ${until}`;
}
