// What this window says and hears in calls, for all who show or steer it.
import { signal } from '@preact/signals';

export interface VoiceConversation {
  conversationId: string;
  status: 'starting' | 'speaking' | 'transcribing' | 'responding' | 'listening';
  /** The microphone serves this one. */
  listening: boolean;
  /** Lines that wait to be read. */
  queued: number;
  /** For the person. */
  hint?: string;
}

export type LivePhase = 'connecting' | 'listening' | 'speaking';

/** The chats in which the free voice of this window talks. */
export const voiceConversations = signal<readonly VoiceConversation[]>([]);
/** The chat whose call this window carries with a live voice. */
export const liveConversation = signal<string | undefined>(undefined);
export const livePhase = signal<LivePhase>('connecting');
export const microphoneMuted = signal(false);
/** The person is heard to speak in a call of this window. */
export const personSpeaks = signal(false);
/** The windows of other people that this one hears, by their keys in calls. */
export const heardWindows = signal<ReadonlySet<string>>(new Set());
/** Who else is in a call of this window, and has not been heard for long. */
export const missedPeople = signal<readonly { conversationId: string; id: string; name: string }[]>([]);
/** Why the live voice of a chat's call did not come up. */
export const voiceMissLine = signal<{ conversationId: string; line: string } | undefined>(undefined);

export function isVoiceActive(chatId: string): boolean {
  return liveConversation.value === chatId || voiceConversations.value.some((talk) => talk.conversationId === chatId);
}

export function setMicrophoneMuted(muted: boolean): void {
  microphoneMuted.value = muted;
}
