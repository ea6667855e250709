import { othersSpeakOverTalk } from './free/talk-window.ts';
import { LiveVoice } from './live/live-voice.ts';
import { liveConversation } from './talk-state.ts';

/** Somebody else speaks in the chat's call, or nobody does any more: each voice that this window may have in it makes way. */
export function silenceVoices(chatId: string, on: boolean): void {
  if (liveConversation.peek() === chatId) LiveVoice.current?.session?.othersSpeak(on);
  othersSpeakOverTalk(chatId, on);
}
