// Speaking into a field that is no chat's composer. It takes no recordings: one that gave no words offers to be heard
// again. All that records is loaded when somebody speaks.

import { toastError } from '../../controls/notices/toasts.ts';
import { dictatingChat, speechInto, startingDictation, transcribingChats } from '../voice-state.ts';

export interface SpokenField {
  /** What the window knows its dictation by. */
  key: 'feedback' | 'tasks:main' | 'tasks:pane';
  onWords(words: string): unknown;
}

let starting: Promise<void> | undefined;

const load = async () => ({
  ...(await import('./dictation.ts')),
  ...(await import('./failed-dictation.ts')),
  ...(await import('./enter-words.ts')),
});
/** There once somebody speaks, so that a dictation which is to end does so at once. */
let code: Awaited<ReturnType<typeof load>> | undefined;

/** A dictation that runs elsewhere ends there first. */
export async function speakIntoField(field: SpokenField): Promise<void> {
  if (startingDictation.peek() || dictatingChat.peek() === field.key) return;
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
  const { key } = field;
  if (!speechInto(key)) return true;
  if (startingDictation.peek() === key) await starting;
  const { awaitDictation, takeWords, enterWords } = (code ??= await load());
  const end = await awaitDictation(key);
  const heardAgain = await takeWords(key);
  if (heardAgain) enterWords(field, { text: heardAgain });
  return end === 'done';
}

export async function toggleSpeech(field: SpokenField): Promise<void> {
  if (speechInto(field.key)) await finishInField(field);
  else await speakIntoField(field);
}

async function start(field: SpokenField): Promise<void> {
  const { startDictation, stopDictation } = (code ??= await load());
  await earlierHeard(field.key);
  void stopDictation();
  await startDictation(field.key, undefined, field);
}

/** What was said before may still be on its way. */
function earlierHeard(key: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = transcribingChats.subscribe((chats) => {
      if (chats.has(key)) return;
      queueMicrotask(() => stop());
      resolve();
    });
  });
}
