import { voiceDownloadText } from '../../data/speech-models.ts';
import { cannotSpeak } from '../../voice/speech-out/speech-channel.ts';
import { voiceConversations } from '../../voice/talk/talk-state.ts';

/** What the person has to know where the free voice talks: that the last words were lost, or why they hear nothing. */
export function talkNotes(chatId: string): { hint?: string; silent?: string } {
  const talk = voiceConversations.value.find(({ conversationId }) => conversationId === chatId);
  if (!talk) return {};
  const silent = cannotSpeak.value ? (voiceDownloadText() ?? 'Can’t speak here – answers show as text') : undefined;
  return { hint: talk.hint, silent };
}
