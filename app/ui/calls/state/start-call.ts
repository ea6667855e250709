import type { CallScope } from '../../../../common/methods/calls.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { olderPcText } from './call-errors.ts';
import { applyCallState } from './call-store.ts';

type OpenCall = (conversationId: string, callId?: string) => Promise<unknown>;

let openCall: OpenCall = async () => {
  throw new Error('Calls are not ready yet.');
};

/** Brings this window's voice into a chat's call. */
export function setCallOpener(open: OpenCall): void {
  openCall = open;
}

export interface CallRequest {
  conversationId: string;
  /** Without one the chat itself is called. */
  scope?: CallScope;
}

/** The chat that the call runs in. */
export async function startCall(request: CallRequest): Promise<string> {
  const { conversationId, scope } = request;
  if (!scope) {
    await openCall(conversationId);
    return conversationId;
  }
  const { callId, live } = await rpc.call('calls.start', request).catch((error) => {
    const isOlder = failedWith(error, 'bad_request') && /\bscope\b/.test(error.message);
    throw isOlder ? new Error(olderPcText('calls to picked agents or everyone')) : error;
  });
  if (live) applyCallState(live);
  const chatId = live?.conversationId ?? conversationId;
  await openCall(chatId, callId);
  return chatId;
}
