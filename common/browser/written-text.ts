import { firstChars } from '../text/cut-text.ts';

const longest = 3000;

/** What stands in a field. An agent that changes a letter writes it back whole, so it gets its lines and its end. */
export function writtenText(text: string): string {
  const value = firstChars(text, longest);
  const shown = /[\r\n]/.test(value.trim()) ? JSON.stringify(value) : value.trim();
  return text.length > longest ? `${shown} [goes on]` : shown;
}
