import { foldText } from './fold-text.ts';

/** Whether the texts hold each word of the query somewhere. */
export function holdsWords(query: string, ...texts: (string | undefined)[]): boolean {
  const text = foldText(texts.join(' '));
  return foldText(query)
    .split(/\s+/)
    .every((word) => text.includes(word));
}
