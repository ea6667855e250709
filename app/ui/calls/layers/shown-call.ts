import { computed } from '@preact/signals';
import { isVoiceActive, liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { callStateList } from '../state/call-store.ts';

/** Of the calls that this window's voice is in, the one whose view or pill it shows. */
export const shownCall = computed(() => {
  const calls = callStateList.value.filter(
    ({ state, conversationId }) => state === 'running' && isVoiceActive(conversationId),
  );
  const inChat = (chatId?: string) => calls.find(({ conversationId }) => conversationId === chatId);
  const heard = voiceConversations.value.find(({ listening }) => listening)?.conversationId;
  return inChat(liveConversation.value) ?? inChat(heard) ?? calls[0];
});
