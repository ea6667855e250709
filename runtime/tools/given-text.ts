import type { JsonObject } from '../../common/json.ts';
import { brief } from '../../common/text/cut-text.ts';

/** What a call hands over, whole, for a person who is asked first. Only an argument's name begins a line at its edge. */
export function givenText(args: JsonObject): string {
  const lines = Object.entries(args).map(([name, value]) => {
    const isList = Array.isArray(value) && value.length > 0 && value.every((item) => typeof item === 'string');
    const text = isList
      ? value.map((item) => `\n${inside(item)}`).join('')
      : ` ${typeof value === 'string' ? value : JSON.stringify(value)}`;
    return `${brief(name, 300)}:${inside(text)}`;
  });
  return lines.join('\n');
}

function inside(text: string): string {
  return text.replace(/\r\n|[\r\n\u2028\u2029]/g, '\n  ');
}
