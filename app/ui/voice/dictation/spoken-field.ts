// Speaking into a field that is no chat's composer. It takes no recordings: one that gave no words offers to be heard
// again. All that records is loaded when somebody speaks.

import { toastError } from '../../controls/notices/toasts.ts';
import { dictatingChat, speechInto, startingDictation } from '../voice-state.ts';

export interface SpokenField {
  /** What the window knows its dictation by. */
  key: string;
  onWords(words: string): unknown;
}

let starting: Promise<void> | undefined;
/** By key: true when there is nothing left for the person to see to. */
const landing = new Map<string, Promise<boolean>>();

export async function speakIntoField(field: SpokenField): Promise<void> {
  if (startingDictation.peek() || dictatingChat.peek()) return;
  startingDictation.value = field.key;
  starting = start(field)
    .catch((error) => toastError(error, 'Microphone unavailable'))
    .finally(() => {
      if (startingDictation.peek() === field.key) startingDictation.value = undefined;
    });
  await starting;
}

/** Resolves when all that was said is in the field. False when the person has to look first. */
export async function finishInField(field: SpokenField): Promise<boolean> {
  const { key, onWords } = field;
  if (!speechInto(key)) return true;
  if (speechInto(key) === 'starting') await starting;
  if (speechInto(key) === 'speaking' && !landing.has(key)) {
    const mine = landWords(field).finally(() => landing.get(key) === mine && landing.delete(key));
    landing.set(key, mine);
  }
  const isDone = await landing.get(key);
  const { takeWords } = await import('./failed-dictation.ts');
  const heardAgain = await takeWords(key);
  if (heardAgain) onWords(heardAgain);
  return isDone ?? true;
}

export async function toggleSpeech(field: SpokenField): Promise<void> {
  if (speechInto(field.key)) await finishInField(field);
  else await speakIntoField(field);
}

async function start(field: SpokenField): Promise<void> {
  const { startDictation } = await import('./dictation.ts');
  await startDictation(field.key, undefined, { attach: false, onEnded: () => finishInField(field) });
}

async function landWords(field: SpokenField): Promise<boolean> {
  const [{ finishDictation }, { noticeFailedTakes }] = await Promise.all([
    import('./dictation.ts'),
    import('./failed-dictation.ts'),
  ]);
  const { text, kept, failed } = await finishDictation({ attach: false });
  if (text) field.onWords(text);
  noticeFailedTakes(kept, field);
  return kept.length === 0 && !failed;
}
