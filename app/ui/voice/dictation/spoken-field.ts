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
/** By key: true when there is nothing left for the person to see to. */
const landing = new Map<string, Promise<boolean>>();

const load = async () => ({
  ...(await import('./dictation.ts')),
  ...(await import('./failed-dictation.ts')),
  ...(await import('./send-held-recordings.ts')),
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
  const { key, onWords } = field;
  if (!speechInto(key)) return true;
  if (startingDictation.peek() === key) await starting;
  if (dictatingChat.peek() === key) {
    const mine = landWords(field).finally(() => landing.get(key) === mine && landing.delete(key));
    landing.set(key, mine);
  }
  const isDone = await landing.get(key);
  const { takeWords } = (code ??= await load());
  const heardAgain = await takeWords(key);
  if (heardAgain) onWords(heardAgain);
  return isDone ?? true;
}

export async function toggleSpeech(field: SpokenField): Promise<void> {
  if (speechInto(field.key)) await finishInField(field);
  else await speakIntoField(field);
}

async function start(field: SpokenField): Promise<void> {
  const { endDictation, startDictation } = (code ??= await load());
  await earlierHeard(field.key);
  endDictation();
  await startDictation(field.key, undefined, { attach: false, onEnded: () => finishInField(field) });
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

async function landWords(field: SpokenField): Promise<boolean> {
  const { finishDictation, flushHeldRecordings, noticeFailedTakes } = (code ??= await load());
  const { text, kept, failed, error, landed } = await finishDictation({ attach: false });
  if (text) field.onWords(text);
  noticeFailedTakes(kept, field, error);
  if (!failed || kept.length > 0) await landed();
  if (kept.length > 0) void flushHeldRecordings();
  return kept.length === 0 && !failed;
}
