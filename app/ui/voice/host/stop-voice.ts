import { endCallVoice, hangUp } from '../../calls/enter/enter-call.ts';
import { callRequest } from '../../calls/state/call-store.ts';
import { cancelDictation, stopDictation } from '../dictation/dictation.ts';
import { endRecordings } from '../recordings/open-recordings.ts';
import { liveConversation, voiceConversations } from '../talk/talk-state.ts';
import { dictatingChat, startingDictation } from '../voice-state.ts';

export function endCallFromBubble(chatId: string): void {
  if (callRequest.peek() === chatId) callRequest.value = undefined;
  hangUp(chatId);
}

/** What was dictated or recorded so far is kept. */
export function stopAllVoice(): void {
  stopCalls();
  stopDictating();
  endRecordings();
}

export function stopCalls(): void {
  callRequest.value = undefined;
  const talks = voiceConversations.peek().map(({ conversationId }) => conversationId);
  for (const chatId of new Set([liveConversation.peek(), ...talks])) if (chatId) endCallVoice(chatId);
}

export function stopDictating(): void {
  if (dictatingChat.peek()) void stopDictation();
  else if (startingDictation.peek()) cancelDictation();
}
