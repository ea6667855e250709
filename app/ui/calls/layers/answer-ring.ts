import { computed, signal } from '@preact/signals';
import type { ListedCall } from '../../../../common/records/call.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { takeCall } from '../enter/enter-call.ts';
import { liveCalls } from '../state/call-store.ts';

type Ring = Pick<ListedCall, 'callId' | 'conversationId' | 'calledBy' | 'until'>;

const answered = signal<readonly string[]>([]);

/** What rings in this window, to be seen and heard: it ends with the press that answers it. */
export const ringsHere = computed(() =>
  liveCalls.items.value.filter(
    (call) => call.state === 'ringing' && !answered.value.includes(keyOf(call)) && !isVoiceActive(call.conversationId),
  ),
);

export async function acceptCall(ring: Ring): Promise<void> {
  const { callId, conversationId, calledBy } = ring;
  goTo.chat(conversationId);
  await answer(ring, () => takeCall(conversationId, callId, calledBy !== undefined));
}

export async function declineCall(ring: Ring): Promise<void> {
  const { callId } = ring;
  await answer(ring, async () => {
    const declined = await runOrNotify(() => rpc.call('calls.decline', { callId }), 'Call not declined');
    return declined !== undefined;
  });
}

/** The agent hears that the person declined, and writes in the chat instead. */
export function answerByText(ring: Ring): Promise<void> {
  goTo.chat(ring.conversationId);
  return declineCall(ring);
}

/** When `how` fails, it rings on. */
async function answer(ring: Ring, how: () => Promise<boolean>): Promise<void> {
  const key = keyOf(ring);
  answered.value = [...answered.peek(), key];
  if (!(await how())) answered.value = answered.peek().filter((other) => other !== key);
}

/** Somebody may be called into the same call again. */
function keyOf({ callId, until }: Ring): string {
  return `${callId} ${until}`;
}
