// Speaking into a composer, or another field. One dictation runs in a window at a time.

import { toastError } from '../../controls/notices/toasts.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { draftOf } from '../../data/drafts/drafts.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { takes } from '../takes/page-takes.ts';
import { DictationCancelled } from '../takes/take-errors.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import { joinTranscripts } from '../takes/transcript.ts';
import { voiceProblem } from '../takes/voice-problem.ts';
import { dictatingChat, startingDictation, transcribingChats } from '../voice-state.ts';
import { land } from './land.ts';
import { landLeftTakes } from './left-takes.ts';
import type { SpokenField } from './spoken-field.ts';
import { endingIn, noteEnding, type SpeechEnd, transcribing } from './transcriptions.ts';
import { type DictationResult, keepRecorded, spokenLanguage, wordsOf } from './words-of-take.ts';

interface Dictation {
  place: WordsPlace;
  /** What takes the words, where that is no chat's composer. */
  field?: SpokenField;
  /** Why it is only recorded. */
  problem?: string;
}

let current: Dictation | undefined;

export async function startDictation(key: string, caret?: TextSelection, field?: SpokenField): Promise<void> {
  const starting = startingDictation.peek() ?? key;
  if (limitedApp || dictatingChat.peek() || starting !== key || transcribingChats.peek().has(key)) return;
  startingDictation.value = key;
  const place = { draft: key, text: field ? '' : draftOf(key).text, caret };
  const dictation: Dictation = { place, field, problem: voiceProblem() };

  function soundEnded(): void {
    if (current !== dictation) return;
    if (takes.active) void stopDictation();
    else void handOver();
  }

  try {
    const chatId = field ? undefined : key;
    const options = { language: spokenLanguage(), chatId, owner: key, hear: !dictation.problem, place };
    await takes.start(soundEnded, options);
    current = dictation;
    dictatingChat.value = key;
  } catch (error) {
    if (!(error instanceof DictationCancelled)) toastError(error, 'Microphone unavailable');
  } finally {
    if (startingDictation.peek() === key) startingDictation.value = undefined;
  }
}

/** Ends the dictation, wherever it runs, and puts its words there. */
export function stopDictation(): Promise<SpeechEnd> {
  const ending = leaveCurrent();
  if (!ending) return Promise.resolve('done');
  const { place, field } = ending;
  return noteEnding(place.draft, async () => {
    const result = await finish(ending);
    if (!result) return 'cancelled';
    // The next page brings back to a field what was too short to be kept as a recording.
    if (field && result.failed && result.kept.length === 0) return 'left';
    return land(field ?? place, result);
  });
}

/** Nothing when the person wants none of it any more. */
async function finish({ place, problem: known }: Dictation): Promise<DictationResult | undefined> {
  const [key, problem] = [place.draft, known && voiceProblem()];
  const chatId = chatsById.has(key) ? key : undefined;
  if (problem) return keepRecorded(problem, chatId);
  const ending = (signal: AbortSignal) => takes.finish(spokenLanguage(), { chatId, signal });
  return transcribing(key, (signal) => wordsOf(ending(signal), chatId));
}

/** Nothing of it stays. */
export function cancelDictation(): void {
  leaveCurrent();
  // The browser may still be asking for the microphone, and nobody need answer it.
  startingDictation.value = undefined;
  takes.cancel();
}

/** Before a line is sent. Unless all is done, it stays. */
export async function awaitDictation(key: string): Promise<SpeechEnd> {
  return dictatingChat.peek() === key ? stopDictation() : ((await endingIn(key)) ?? 'done');
}

/** The words that were heard so far, while they are for this chat. */
export function heardSoFar(chatId: string): (() => string) | undefined {
  if (takes.heardSource?.chatId !== chatId) return undefined;
  return () =>
    joinTranscripts(takes.heardPieces.value.map((piece) => ({ text: 'text' in piece ? piece.text : '' }))).text;
}

function leaveCurrent(): Dictation | undefined {
  const left = current;
  current = undefined;
  dictatingChat.value = undefined;
  return left;
}

/** Another recording took the microphone. What this one holds is heard beside it. */
async function handOver(): Promise<void> {
  leaveCurrent();
  await landLeftTakes();
}
