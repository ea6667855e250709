import { foldText } from './fold-text.ts';

/** Folding changes lengths, so each folded character keeps where it began and ended in the given text. */
export interface FoldedText {
  folded: string;
  starts: number[];
  ends: number[];
}

export function foldWithPlaces(text: string): FoldedText {
  const starts: number[] = [];
  const ends: number[] = [];
  let folded = '';
  let start = 0;
  for (const character of text) {
    const end = start + character.length;
    const piece = foldText(character);
    if (!piece && ends.length > 0) ends[ends.length - 1] = end;
    for (let unit = 0; unit < piece.length; unit++) {
      starts.push(start);
      ends.push(end);
    }
    folded += piece;
    start = end;
  }
  return { folded, starts, ends };
}
