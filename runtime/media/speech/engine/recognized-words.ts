import type { TimedText } from '../../../../common/records/hearing.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import type { Recognition } from './engine-process.ts';

export type TimedWord = TimedText & { confidence?: number };

const usualTokenSeconds = 0.08;

/** A word is as sure as its least sure token. */
export function wordTimes(recognition: Recognition, offset: number): TimedWord[] {
  const { tokens = [], timestamps = [], durations = [], ys_log_probs: logProbs = [] } = recognition;
  if (tokens.length !== timestamps.length) return [];
  const words: TimedWord[] = [];
  for (const [at, token] of tokens.entries()) {
    const start = offset + (timestamps[at] ?? 0);
    const text = token.replaceAll('▁', ' ');
    const word: TimedWord = (!text.startsWith(' ') && words.pop()) || { text: '', start, end: start };
    const [duration = 0, logProb] = [durations[at], logProbs[at]];
    word.text += text;
    word.end = start + (duration > 0 ? duration : usualTokenSeconds);
    if (logProb !== undefined) word.confidence = Math.min(word.confidence ?? Infinity, Math.exp(logProb));
    words.push(word);
  }
  return words.map((word) => ({ ...word, text: word.text.trim() })).filter(({ text }) => text);
}

/** French keeps its blank before "!", "?", ";" and ":". */
export function tidyTranscript(text: string, language: string): string {
  return oneLine(text).replace(language === 'fr' ? / (?=[.,])/g : / (?=[.,!?;:])/g, '');
}
