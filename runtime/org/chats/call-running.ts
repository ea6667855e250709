import { callStateAt, isCallOpen } from '../../../common/calls/call-state.ts';
import type { Services } from '../../services.ts';

/** The agent takes part in a call of the chat: the person and the others hear it there. */
export function isInLiveCall({ calls }: Pick<Services, 'calls'>, agentId: string, chatId: string): boolean {
  return calls.live.hub.ofChat(chatId)?.agent(agentId)?.role === 'in';
}

/** The call rings or runs now, as its record in the chat has it. */
export function callRunning({ chats, clock }: Services, chatId: string, callId: string): boolean {
  const record = chats.messageStore.callRow(chatId, callId)?.meta.call;
  return record !== undefined && isCallOpen(callStateAt(record, clock.now()));
}
