import { phraseWords, type SpeechToken, speechTokens } from './speech-tokens.ts';
import { hardStops, leadIns, StopPhrases } from './stop-phrases.ts';

/** The settings `calls.stopWords` and `calls.resumeWords`, or the built-in words. */
export interface CommandWords {
  stop: readonly string[];
  resume: readonly string[];
}

/** "first": a bare stop that more words may follow. */
export type Command = 'resume' | 'stop' | 'first';

export function matchCommand(
  text: string,
  stops: StopPhrases,
  resumes: readonly string[],
  isFinal: boolean,
): Command | undefined {
  const tokens = speechTokens(text);
  const words = tokens.map(({ word }) => word);
  if (words.length === 0) return undefined;
  if (resumes.some((phrase) => phraseWords(phrase).join(' ') === words.join(' '))) return 'resume';
  if (isFinal && (stops.areAll(words) || stops.hasStopClause(tokens))) return 'stop';
  return matchStart(tokens, stops, isFinal);
}

/** What somebody wrote is a command as a whole, or none: longer texts tell of many things. */
export function writtenCommand(text: string, { stop, resume }: CommandWords): 'resume' | 'stop' | undefined {
  const words = phraseWords(text);
  if (resume.some((phrase) => phraseWords(phrase).join(' ') === words.join(' '))) return 'resume';
  return new StopPhrases(stop).areAll(words) ? 'stop' : undefined;
}

function matchStart(tokens: readonly SpeechToken[], stops: StopPhrases, isFinal: boolean): Command | undefined {
  const at = tokens.findIndex(({ word }) => !leadIns.has(word));
  const first = tokens[at];
  // Another stop word there counts as a whole sentence only.
  if (!first || !hardStops.has(first.word) || !stops.single.has(first.word)) return undefined;
  const next = tokens[at + 1];
  const last = !first.mark && (next?.word === 'it' || next?.word === 'that') ? next : first;
  if (last === tokens.at(-1) && !last.mark) return isFinal ? 'stop' : 'first';
  return last.mark ? 'stop' : undefined;
}
