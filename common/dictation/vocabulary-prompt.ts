import { cleanLine, firstChars } from '../text/cut-text.ts';

const maxTermChars = 80;

/** The person's names and terms, the newest first, as far as they fit. */
export function vocabularyPrompt(vocabulary: readonly string[], maxChars: number): string | undefined {
  let prompt = '';
  for (const given of vocabulary.toReversed()) {
    const term = firstChars(cleanLine(given), maxTermChars);
    if (!term || /\S@\S/.test(term)) continue;
    const longer = prompt ? `${prompt}, ${term}` : term;
    if (longer.length > maxChars) break;
    prompt = longer;
  }
  return prompt || undefined;
}
