import { writeUncertainMark } from './notation.ts';

interface RecognisedWord {
  text: string;
  /** From 0 to 1. */
  confidence?: number;
}

const wordRun = /[\p{L}\p{N}][\p{L}\p{N}\p{M}]*(?:['’-][\p{L}\p{N}][\p{L}\p{N}\p{M}]*)*/u;

/** Writes an uncertain place over each word of a transcription that was recognised with little confidence. */
export function markUnsureWords(text: string, words: readonly RecognisedWord[], threshold = 0.35): string {
  let marked = '';
  let copied = 0;
  for (const { text: spoken, confidence = 1 } of words) {
    const word = spoken.trim();
    const at = word ? text.indexOf(word, copied) : -1;
    if (at < 0) continue;
    marked += text.slice(copied, at);
    marked += confidence < threshold ? word.replace(wordRun, (run) => writeUncertainMark(run, confidence * 100)) : word;
    copied = at + word.length;
  }
  return marked + text.slice(copied);
}
