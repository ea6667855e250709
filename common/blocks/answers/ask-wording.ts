import { canonicalJson } from '../../canonical-json.ts';
import type { JsonObject } from '../../json.ts';
import { normalizeBlock } from '../normalize/normalize-block.ts';

export const maxWordingChars = 8000;

/** What a question says, whether its line or its to-do shows it: an answer is to these words. */
export function askWording(ask: JsonObject): string {
  // What only a later version knows of stands in a to-do, and in no line that is read here.
  const read = normalizeBlock(ask);
  const known: JsonObject = read.ok ? read.block : ask;
  // How it is shown, and when, changes by itself.
  const { id: _, todo: _1, due: _2, priority: _3, important: _4, at: _5, duration: _6, repeat: _7, ...said } = known;
  return canonicalJson(said).slice(0, maxWordingChars);
}
