import { brief, firstChars } from '../../../../common/text/cut-text.ts';

const maxTitleChars = 120;

/** An item's first words, without a chat line's header. The text is masked already: a cut could leave half a secret. */
export function itemTitle(text: string): string {
  const start = firstChars(text, 1000);
  return brief(start.replace(/^\s*\[[^\]\n]* #\d+[^\]\n]*\] /, ''), maxTitleChars);
}
