import { voiceDownloadText } from '../../data/speech-models.ts';
import { cannotSpeak } from '../../voice/speech-out/speech-channel.ts';
import { missedPeople, voiceConversations } from '../../voice/talk/talk-state.ts';
import { liveCallIn } from '../state/call-store.ts';

/** What the person has to know where they talk: that the last words were lost, or why they hear nothing, or nobody them. */
export function talkNotes(chatId: string, isRinging: boolean): { hint?: string; silent?: string } {
  // As when the agent was archived meanwhile, or all others have left a room.
  if (liveCallIn(chatId)?.unheard && !isRinging) return { silent: 'Nobody else is in the call' };
  const talk = voiceConversations.value.find(({ conversationId }) => conversationId === chatId);
  const missed = missedPeople.value.filter(({ conversationId }) => conversationId === chatId);
  const noSound = missed.length > 0 ? `No sound from ${missed.map(({ name }) => name).join(', ')}` : undefined;
  if (!talk) return { silent: noSound };
  const mute = cannotSpeak.value ? (voiceDownloadText() ?? 'Can’t speak here – answers show as text') : undefined;
  return { hint: talk.hint, silent: noSound ?? mute };
}
