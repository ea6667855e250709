import { asText, type JsonObject } from '../json.ts';
import { oneLine } from '../text/cut-text.ts';

/** What an ask wants to know, on one line. */
export function askedWords({ question, title, action, label, instructions }: JsonObject): string {
  return [question, title, action, label, instructions].map((words) => oneLine(asText(words))).find(Boolean) ?? '';
}
