/** Pieces of at most so many bytes. A word stays whole when a blank lies in the second half of its piece. */
export function splitByBytes(text: string, maxBytes: number): string[] {
  const pieces: string[] = [];
  let piece = '';
  let bytes = 0;
  for (const char of text) {
    const size = Buffer.byteLength(char);
    if (bytes + size > maxBytes) {
      const blank = piece.lastIndexOf(' ') + 1;
      const end = blank > piece.length / 2 ? blank : piece.length;
      pieces.push(piece.slice(0, end));
      piece = piece.slice(end);
      bytes = Buffer.byteLength(piece);
    }
    piece += char;
    bytes += size;
  }
  return piece ? [...pieces, piece] : pieces;
}
