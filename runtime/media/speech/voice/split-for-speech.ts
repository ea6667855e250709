import { oneLine } from '../../../../common/text/cut-text.ts';

/** Pieces of whole sentences. Only a sentence that is longer than the limit is cut. */
export function splitForSpeech(text: string, limit = 2000): string[] {
  const pieces: string[] = [];
  let piece = '';
  for (const sentence of oneLine(text).match(/[^.!?…]*[.!?…]* */g) ?? []) {
    if (piece.length + sentence.length > limit) {
      pieces.push(piece);
      piece = '';
    }
    piece += sentence;
    while (piece.length > limit) {
      const blank = piece.lastIndexOf(' ', limit);
      const cut = blank > limit / 2 ? blank : limit;
      pieces.push(piece.slice(0, cut));
      piece = piece.slice(cut);
    }
  }
  return [...pieces, piece].map((each) => each.trim()).filter(Boolean);
}
