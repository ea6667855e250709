import { brief } from './cut-text.ts';

/** Somebody's words inside a text of ours, which they can neither end nor open a line in. */
export function inQuotes(text: string, max = 600): string {
  return `"${brief(text, max).replaceAll('"', "'")}"`;
}
