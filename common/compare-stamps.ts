import { parseStamp } from './stamps.ts';
import { compareText } from './text/compare-text.ts';

/** By user, device and counter: for stamps of one source, in the order in which they were made. */
export function compareStamps(a: string, b: string): number {
  const [first, second] = [parseStamp(a), parseStamp(b)];
  if (!first || !second) return compareText(a, b);
  return first.user - second.user || first.device - second.device || first.counter - second.counter;
}
