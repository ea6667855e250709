import { rpc } from '../../foundation/link/rpc.ts';
import { voiceOutputLevels } from '../../voice/talk/live/call-levels.ts';
import {
  liveConversation,
  livePhase,
  type VoiceConversation,
  voiceConversations,
} from '../../voice/talk/talk-state.ts';
import { type CallPhase, phaseOf } from '../labels/call-phase.ts';

/** What this window's voice does in a chat. */
export function phaseIn(chatId: string): CallPhase {
  if (!rpc.isOpen) return 'lost';
  if (liveConversation.value === chatId) return phaseOf(livePhase.value, undefined, voiceOutputLevels.playing());
  const talk = voiceConversations.value.find(({ conversationId }) => conversationId === chatId);
  return phaseOf(undefined, talk && talkStatus(talk));
}

/** The microphone serves one conversation at a time. */
function talkStatus({ status, listening, queued }: VoiceConversation): string {
  const waits = voiceConversations.value.length > 1 && !listening && status === 'listening';
  return waits ? (queued > 0 ? 'reply waiting' : 'on hold') : status;
}
