import type { ListedCall } from '../../../../common/records/call.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { takeCall } from '../enter/call-voice.ts';

type Ring = Pick<ListedCall, 'callId' | 'conversationId' | 'calledBy'>;

export async function acceptCall({ callId, conversationId, calledBy }: Ring): Promise<void> {
  goTo.chat(conversationId);
  await takeCall(conversationId, callId, calledBy !== undefined);
}

export async function declineCall({ callId }: Ring): Promise<void> {
  await runOrNotify(() => rpc.call('calls.decline', { callId }), 'Call not declined');
}

/** The agent hears that the person declined, and writes in the chat instead. */
export function answerByText(ring: Ring): Promise<void> {
  goTo.chat(ring.conversationId);
  return declineCall(ring);
}
