import { computed } from '@preact/signals';
import { topDialog } from '../controls/layers/layers.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { hasContent } from '../data/drafts/draft.ts';
import { draftOf } from '../data/drafts/drafts.ts';
import { uploadsRunning } from '../data/files/upload-file.ts';
import { route } from '../foundation/routes/router.ts';
import { voiceKind } from '../voice/host/window-voice.ts';
import { transcribingChats } from '../voice/voice-state.ts';

/** The person has nothing under their hands that a restart would take from them. */
export const isReadyForRestart = computed(() => {
  const chatId = currentChatId.value;
  const isWriting = chatId !== null && hasContent(draftOf(chatId));
  const isSpeaking = voiceKind.value !== undefined || transcribingChats.value.size > 0;
  const isBusy = uploadsRunning.value > 0 || isSpeaking;
  return route.value.view !== 'settings' && !topDialog.value && !isWriting && !isBusy;
});
