import type { CallScope } from '../../../../common/methods/calls.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { type CallPlace, startCallVoice } from '../enter/call-voice.ts';
import { olderPcText } from './call-errors.ts';
import { applyCallState } from './call-store.ts';

export interface CallRequest {
  conversationId: string;
  /** Without one the chat itself is called. */
  scope?: CallScope;
}

/** To be called in a press. Gives the chat that the call runs in. */
export async function startCall({ conversationId, scope }: CallRequest): Promise<string> {
  let place: CallPlace = { conversationId };
  const enter = async () => {
    if (scope) place = await openWith({ conversationId, scope });
    return place;
  };
  await startCallVoice(conversationId, undefined, enter);
  return place.conversationId;
}

async function openWith(request: CallRequest): Promise<CallPlace> {
  const { callId, live } = await rpc.call('calls.start', request).catch((error) => {
    const isOlder = failedWith(error, 'bad_request') && /\bscope\b/.test(error.message);
    throw isOlder ? new Error(olderPcText('calls to picked agents or everyone')) : error;
  });
  if (live) applyCallState(live);
  return { conversationId: live?.conversationId ?? request.conversationId, callId };
}
