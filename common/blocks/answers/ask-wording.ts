import { canonicalJson } from '../../canonical-json.ts';
import type { JsonObject } from '../../json.ts';

export const maxWordingChars = 8000;

/** What a question says, whether its line or its to-do shows it: an answer is to these words. */
export function askWording(ask: JsonObject): string {
  // How it is shown, and when, changes by itself.
  const { id: _, todo: _1, due: _2, priority: _3, important: _4, at: _5, duration: _6, repeat: _7, ...said } = ask;
  return canonicalJson(said).slice(0, maxWordingChars);
}
