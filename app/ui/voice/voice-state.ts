// What this window does with sound, for screens that need to know before any of that code is loaded.
import { signal } from '@preact/signals';

/** The chat whose composer is being spoken into. */
export const dictatingChat = signal<string | undefined>(undefined);
export const startingDictation = signal<string | undefined>(undefined);
/** The chats whose dictation or recording is being turned into text. */
export const transcribingChats = signal<ReadonlySet<string>>(new Set());
/** Some widget records sound, video or the screen. Whatever takes views away by itself waits: the recording would end. */
export const recordingActive = signal(false);
/** How many takes are being recorded, for whatever purpose. */
export const takesRunning = signal(0);

/** Whether words are on their way into this draft. */
export function speechInto(key: string): 'starting' | 'speaking' | 'transcribing' | undefined {
  if (transcribingChats.value.has(key)) return 'transcribing';
  if (dictatingChat.value === key) return 'speaking';
  return startingDictation.value === key ? 'starting' : undefined;
}

/** The draft keys of recordings that are being made, or are made and not sent. */
export const unsentRecordings = signal<ReadonlySet<string>>(new Set());
/** The chats whose composer is getting a recording attached. */
export const attachingChats = signal<ReadonlySet<string>>(new Set());

export function composerKey(chatId: string): string {
  return `compose:${chatId}`;
}

/** Until its recording is attached or discarded, nothing is sent from a composer. */
export function composerBusy(chatId: string): boolean {
  return unsentRecordings.value.has(composerKey(chatId)) || attachingChats.value.has(chatId);
}
