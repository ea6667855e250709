// What this window does with its microphone, for the apps that host it.
import { computed } from '@preact/signals';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { liveConversation, voiceConversations } from '../talk/talk-state.ts';
import { recordingActive, startingDictation, takesRunning } from '../voice-state.ts';

/** The chat that the person speaks to. */
export const talkingChat = computed(() => {
  const talks = voiceConversations.value;
  return liveConversation.value ?? (talks.find(({ listening }) => listening) ?? talks[0])?.conversationId;
});

export const voiceKind = computed<'call' | 'dictation' | undefined>(() => {
  if (talkingChat.value !== undefined) return 'call';
  const isRecording = takesRunning.value > 0 || recordingActive.value || startingDictation.value !== undefined;
  return isRecording ? 'dictation' : undefined;
});

/** The call of the bubble as JSON, which stays the same while it says the same. */
export const bubbleCallText = computed(() => {
  const conversationId = talkingChat.value;
  if (conversationId === undefined) return 'null';
  const chat = chatsById.get(conversationId);
  return JSON.stringify({ conversationId, title: chat ? chatTitle(chat) : 'Call' });
});
