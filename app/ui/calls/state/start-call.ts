import type { CallScope } from '../../../../common/methods/calls.ts';
import { isWithPerson } from '../../data/chats/chat-members.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { startCallVoice } from '../enter/enter-call.ts';
import { tellRefused } from './call-actions.ts';
import { olderPcText } from './call-errors.ts';
import { applyCallState } from './call-store.ts';
import { isDemoCall } from './demo-mark.ts';

export interface CallRequest {
  conversationId: string;
  /** Without one the chat itself is called. */
  scope?: CallScope;
}

/** To be called in a press. The chat that the call runs in. */
export async function startCall(request: CallRequest): Promise<string> {
  const { conversationId, scope } = request;
  if (isDemoCall(request)) return conversationId;
  let chatId = conversationId;
  // Who cannot be reached is no reason to listen to an empty room: the runtime says so first.
  const callsPerson = isWithPerson(chatsById.peek(conversationId));
  await startCallVoice(conversationId, undefined, async () => {
    if (!scope && !callsPerson) return { conversationId };
    const { callId, live, refused } = await rpc.call('calls.start', { conversationId, scope }).catch((error) => {
      const isOlder = failedWith(error, 'bad_request') && /\bscope\b/.test(error.message);
      throw isOlder ? new Error(olderPcText('calls to picked agents or everyone')) : error;
    });
    if (live) applyCallState(live);
    tellRefused('Not called', refused);
    chatId = live?.conversationId ?? conversationId;
    return { conversationId: chatId, callId };
  });
  return chatId;
}
