import { voiceDownloadText } from '../../data/speech-models.ts';
import { cannotSpeak } from '../../voice/speech-out/speech-channel.ts';
import { missedPeople, voiceConversations } from '../../voice/talk/talk-state.ts';

/** What the person has to know where they talk: that the last words were lost, or why they hear nothing. */
export function talkNotes(chatId: string): { hint?: string; silent?: string } {
  const talk = voiceConversations.value.find(({ conversationId }) => conversationId === chatId);
  const missed = missedPeople.value.filter(({ conversationId }) => conversationId === chatId);
  const noSound = missed.length > 0 ? `No sound from ${missed.map(({ name }) => name).join(', ')}` : undefined;
  if (!talk) return { silent: noSound };
  const mute = cannotSpeak.value ? (voiceDownloadText() ?? 'Can’t speak here – answers show as text') : undefined;
  return { hint: talk.hint, silent: noSound ?? mute };
}
