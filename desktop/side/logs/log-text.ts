import { shownAddress } from '../../../common/browser/shown-address.ts';
import { retold, type ToldText, toldLines } from '../../../common/browser/told-text.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { redactUrls } from '../../../common/redaction/redact-urls.ts';
import { cutText } from '../../../common/text/cut-text.ts';

export interface LogOptions {
  pattern?: string;
  errorsOnly?: boolean;
  limit?: number;
}

export const mostEntries = 300;
const longestList = 24_000;
const longestEntry = 16_384;

/** What is kept of a text of a page. A cut through a secret would leave a part that nobody knows. */
export function keptText(text: string): string {
  return text.length > longestEntry ? '(too long to be kept)' : redactUrls(maskSecretPatterns(text));
}

export function keptAddress(address: string): string {
  return shownAddress(address, { longest: longestEntry }).replace(/#.*/s, '');
}

/** The newest lines, and how many came before them. */
export function newest(lines: readonly ToldText[], limit = 50, name = 'entries'): ToldText {
  const left = lines.length - limit;
  const earlier = left > 0 && retold(() => `… ${left} earlier ${name}`);
  return longestShown(toldLines([earlier, ...lines.slice(-limit)]));
}

export function longestShown(text: ToldText): ToldText {
  return retold((all) => cutText(all, longestList), text);
}
