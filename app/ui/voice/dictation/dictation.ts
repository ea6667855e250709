// Speaking into a composer. One dictation runs in a window at a time.

import { toastError } from '../../controls/notices/toasts.ts';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { draftOf } from '../../data/drafts/drafts.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { takes } from '../takes/page-takes.ts';
import { DictationCancelled } from '../takes/take-errors.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import { joinTranscripts } from '../takes/transcript.ts';
import { voiceProblem } from '../takes/voice-problem.ts';
import { dictatingChat, startingDictation, transcribingChats } from '../voice-state.ts';
import { landInDraft } from './land-in-draft.ts';
import { landLeftTakes } from './left-takes.ts';
import { transcribing } from './transcriptions.ts';
import { type DictationResult, keepRecorded, nothing, spokenLanguage, wordsOf } from './words-of-take.ts';

interface StartOptions {
  /** False for a place that is no chat: its caller takes the words, and what is kept of the recordings. */
  attach?: boolean;
  /** No microphone is left, so the caller is to finish. A chat does so by itself. */
  onEnded?(): void;
}

interface Dictation {
  place: WordsPlace;
  attach: boolean;
  onEnded?(): void;
  /** Why it is only recorded. */
  problem?: string;
}

let current: Dictation | undefined;
const pending = new Map<string, Promise<boolean>>();

export async function startDictation(
  key: string,
  caret?: TextSelection,
  { attach = true, onEnded }: StartOptions = {},
): Promise<void> {
  const starting = startingDictation.peek() ?? key;
  if (limitedApp || dictatingChat.peek() || starting !== key || transcribingChats.peek().has(key)) return;
  startingDictation.value = key;
  const place = { draft: key, text: attach ? draftOf(key).text : '', caret };
  const dictation: Dictation = { place, attach, onEnded, problem: voiceProblem() };
  const chatId = attach ? key : undefined;

  function soundEnded(): void {
    if (current !== dictation) return;
    if (takes.active) endDictation();
    else void handOver();
  }

  try {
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

/**
 * Ends the dictation, wherever it runs, and gives its words. Those of an earlier page or of a recording heard again come another
 * way; all of them enter a field by `joinDictation`.
 */
export async function finishDictation({ attach = true } = {}): Promise<DictationResult> {
  const ending = leaveCurrent();
  if (!ending) return nothing;
  const { draft: key } = ending.place;
  const problem = ending.problem && voiceProblem();
  if (problem) return keepRecorded(problem, attach);
  const chatId = ending.attach ? key : undefined;
  const finish = (signal: AbortSignal) => takes.finish(spokenLanguage(), { chatId, signal });
  return (await transcribing(key, (signal) => wordsOf(finish(signal), attach))) ?? { ...nothing, failed: true };
}

/** Ends the dictation, and puts its words into their composer. True when there is nothing left to see to. */
export function stopDictation(): Promise<boolean> {
  const place = current?.place;
  if (!place) return Promise.resolve(true);
  return notePending(place.draft, async () => landInDraft(place, await finishDictation()));
}

/** Ends whatever dictation runs, wherever its words go. */
export function endDictation(): void {
  if (current?.onEnded) current.onEnded();
  else void stopDictation();
}

/** Nothing of it stays. */
export function cancelDictation(): void {
  leaveCurrent();
  // The browser may still be asking for the microphone, and nobody need answer it.
  startingDictation.value = undefined;
  takes.cancel();
}

/** Before a line is sent: false when the person has to look first. */
export async function awaitDictation(key: string): Promise<boolean> {
  if (dictatingChat.peek() === key) return stopDictation();
  return pending.get(key) ?? !transcribingChats.peek().has(key);
}

/** Other work that ends with words in this draft. */
export function notePending(key: string, work: () => Promise<boolean>): Promise<boolean> {
  const outcome = work().finally(() => pending.get(key) === outcome && pending.delete(key));
  pending.set(key, outcome);
  return outcome;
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
