import { type FoldedText, foldWithPlaces } from '../../text/fold-with-places.ts';

/** Web addresses are blanked out: nothing inside one is a time. */
export function foldForMatching(text: string): FoldedText {
  const { folded, ...places } = foldWithPlaces(text);
  return { folded: folded.replace(/https?:\/\/\S+/g, (address) => '_'.repeat(address.length)), ...places };
}
