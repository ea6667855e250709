export interface PlacedWord {
  word: string;
  start: number;
  end: number;
}

/** The words of a script or of heard speech, as they are compared. */
export function placedWords(text: string): PlacedWord[] {
  return Array.from(text.matchAll(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]*(?:['’][\p{L}\p{M}\p{N}]+)*/gu), (match) => ({
    word: match[0].normalize('NFC').toLowerCase().replaceAll('’', "'"),
    start: match.index,
    end: match.index + match[0].length,
  }));
}

export function spokenWords(text: string): string[] {
  return placedWords(text).map(({ word }) => word);
}

/** A recogniser often gets only the ending of a long word wrong. */
export function soundAlike(a: string, b: string): boolean {
  if (a === b) return true;
  return a.length >= 5 && b.length >= 5 && Math.abs(a.length - b.length) <= 3 && a.slice(0, 5) === b.slice(0, 5);
}
