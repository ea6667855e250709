import type { JsonObject } from '../../common/json.ts';
import { brief, cutText } from '../../common/text/cut-text.ts';
import { plainSnippet } from '../../common/text/plain-text.ts';

const maxGivenChars = 500;

/** What a call hands over, for a person who is asked first: a line for each argument. */
export function givenText(args: JsonObject): string {
  const lines = Object.entries(args).map(([name, value]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    return `${plainSnippet(name, 40)}: ${brief(text, maxGivenChars)}`;
  });
  return cutText(lines.join('\n'), 2 * maxGivenChars);
}
