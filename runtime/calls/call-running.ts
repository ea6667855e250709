import { callStateAt } from '../../common/calls/call-state.ts';
import type { Services } from '../services.ts';

/** The call rings or runs now, as its record in the chat has it. */
export function callRunning({ chats, clock }: Services, chatId: string, callId: string): boolean {
  const record = chats.messageStore.callRow(chatId, callId)?.meta.call;
  const state = record && callStateAt(record, clock.now());
  return state === 'ringing' || state === 'running';
}
