import { effect, untracked } from '@preact/signals';
import { endOfChat } from '../../data/chats/chat-ended.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { endCallVoice } from './enter-call.ts';

/**
 * Whoever was taken out of a chat, or out of the company, hears nothing more of it: no news of the call's end reaches
 * their window, which would go on listening.
 */
export function leaveEndedCalls(): void {
  effect(() => {
    const talks = [liveConversation.value, ...voiceConversations.value.map(({ conversationId }) => conversationId)];
    for (const chatId of new Set(talks)) {
      const chat = chatsById.get(chatId ?? '');
      if (chatId && chat && endOfChat(chat)) untracked(() => endCallVoice(chatId));
    }
  });
}
