import { foldText } from './fold-text.ts';

/** Folding changes lengths, so each folded character keeps where it began and ended in the given text. */
export interface FoldedText {
  folded: string;
  starts: number[];
  ends: number[];
}

/** White space is folded into one character, a line break where it holds one: over long runs of it, rules would take minutes. */
export function foldWithPlaces(text: string): FoldedText {
  const starts: number[] = [];
  const ends: number[] = [];
  const pieces: string[] = [];
  let start = 0;
  let isAfterSpace = false;
  for (const character of text) {
    const end = start + character.length;
    const isSpace = /\s/.test(character);
    const piece = character === '\n' ? '\n' : isSpace ? ' ' : foldText(character);
    const isMore = isSpace && isAfterSpace;
    if (isMore && piece === '\n') pieces[pieces.length - 1] = piece;
    if (isMore || (!piece && ends.length > 0)) ends[ends.length - 1] = end;
    else {
      for (let unit = 0; unit < piece.length; unit++) {
        starts.push(start);
        ends.push(end);
      }
      pieces.push(piece);
      isAfterSpace = isSpace;
    }
    start = end;
  }
  return { folded: pieces.join(''), starts, ends };
}
