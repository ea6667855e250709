import { splitWords } from './fold-text.ts';

const sharedPart = 0.7;

/** Whether a transcript only repeats what was said just before: a microphone hears the app, too, and another device the person. */
export function isEcho(transcript: string, recentLines: readonly string[]): boolean {
  const keys = keysOf(wordsOf(transcript));
  const heard = new Set(recentLines.map(wordsOf).flatMap((words) => [...words, ...keysOf(words)]));
  return keys.length > 0 && keys.filter((key) => heard.has(key)).length / keys.length >= sharedPart;
}

function wordsOf(text: string): string[] {
  return splitWords(text.toLowerCase());
}

/** Pairs of neighbours say more than words alone. */
function keysOf(words: readonly string[]): string[] {
  return words.length < 3 ? [...words] : words.slice(1).map((word, at) => `${words[at]} ${word}`);
}
