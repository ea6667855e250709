import type { JsonObject } from '../../common/json.ts';
import { brief } from '../../common/text/cut-text.ts';

/** What a call hands over, whole, for a person who is asked first. Only an argument's name begins a line at its edge. */
export function givenText(args: JsonObject): string {
  const lines = Object.entries(args).map(([name, value]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    return `${brief(name, 300)}: ${text.replace(/\r\n|[\r\n\u2028\u2029]/g, '\n  ')}`;
  });
  return lines.join('\n');
}
