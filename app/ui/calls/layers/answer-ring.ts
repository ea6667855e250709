import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { answerCall, type Ring } from '../enter/call-voice.ts';

export async function acceptCall(ring: Ring): Promise<void> {
  goTo.chat(ring.conversationId);
  await answerCall(ring);
}

export async function declineCall({ callId }: Ring): Promise<void> {
  await runOrNotify(() => rpc.call('calls.decline', { callId }), 'Call not declined');
}

/** The agent hears that the person declined, and writes in the chat instead. */
export function answerByText(ring: Ring): Promise<void> {
  goTo.chat(ring.conversationId);
  return declineCall(ring);
}
