// What a composer needs of dictation before anybody speaks. The rest is loaded then.

import { toastError } from '../../controls/notices/toasts.ts';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { dictatingChat, startingDictation, transcribingChats } from '../voice-state.ts';
import { cancelTranscription } from './transcriptions.ts';

const dictation = () => import('./dictation.ts');

export function isTranscribing(key: string): boolean {
  return transcribingChats.value.has(key);
}

/** Words are on their way into this draft. */
export function isSpokenInto(key: string): boolean {
  return dictatingChat.value === key || isTranscribing(key);
}

/** Ends the dictation into this chat, or begins one at the selection. */
export async function toggleDictation(key: string, selection?: TextSelection): Promise<void> {
  if (dictatingChat.peek() === key) return void (await dictation()).stopDictation();
  if (startingDictation.peek() || dictatingChat.peek()) return;
  startingDictation.value = key;
  try {
    await (await dictation()).startDictation(key, selection);
  } catch (error) {
    toastError(error, 'Microphone unavailable');
  } finally {
    if (startingDictation.peek() === key) startingDictation.value = undefined;
  }
}

export function dictationCancelAction(key: string): { label: string; run(): unknown } | undefined {
  if (isTranscribing(key)) return { label: 'Cancel transcription', run: () => cancelTranscription(key) };
  if (dictatingChat.value === key || startingDictation.value === key)
    return { label: 'Cancel dictation', run: async () => (await dictation()).cancelDictation() };
  return undefined;
}

export function selectionOf(field: HTMLTextAreaElement): TextSelection {
  const { selectionStart, selectionEnd } = field;
  return { start: selectionStart, end: selectionEnd, focused: document.activeElement === field };
}
