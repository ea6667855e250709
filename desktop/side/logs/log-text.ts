import { shownAddress } from '../../../common/browser/shown-address.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { redactUrls } from '../../../common/redaction/redact-urls.ts';
import { cutText } from '../../../common/text/cut-text.ts';

export interface LogOptions {
  pattern?: string;
  errorsOnly?: boolean;
  limit?: number;
}

export type Redact = (text: string) => string;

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
export function newest(lines: readonly string[], limit = 50, name = 'entries'): string {
  const left = lines.length - limit;
  return longestShown([...(left > 0 ? [`… ${left} earlier ${name}`] : []), ...lines.slice(-limit)].join('\n'));
}

export function longestShown(text: string): string {
  return cutText(text, longestList);
}
