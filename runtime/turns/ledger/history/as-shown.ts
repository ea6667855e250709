import { tokensForChars } from '../../../engines/shared/tokens-for-chars.ts';
import { compactedMarker, shortenCondensedArgs } from '../../../engines/window/condensed-call.ts';
import { itemTokenEstimate } from '../../../engines/window/window-item.ts';
import type { Entry } from '../read-entry.ts';
import { headerOf } from '../record/input-pieces.ts';

/**
 * An entry as a model reads it: a condensed one as its short text, with the handle that brings it back. Of a chat line it still
 * says who wrote it, or a colleague's wish would pass for the owner's.
 */
function asShown(entry: Entry): Entry {
  const { itemId, state, kind, call, condensed, tokens } = entry;
  if (state === 'condensed') {
    const short = `${call ? '' : headerOf(entry.text)}${condensed}\n${compactedMarker(itemId, tokens)}`;
    const rest = { ...entry, kept: undefined };
    return call ? shortenCondensedArgs({ ...rest, call: { ...call, output: short } }) : { ...rest, text: short };
  }
  return kind === 'checkpoint' ? { ...entry, text: `[${itemId} · my hand-over to myself]\n${entry.text}` } : entry;
}

export function shownTokens(entries: readonly Entry[]): number {
  return entries.map(asShown).reduce((sum, shown) => {
    return sum + itemTokenEstimate(shown) + tokensForChars(shown.kept?.chars ?? 0);
  }, 0);
}

/** Those whose original is gone have nothing to show. */
export function allAsShown(entries: readonly Entry[]): Entry[] {
  return entries.map(asShown).filter(({ text, call, signed }) => call || signed || text.trim());
}
