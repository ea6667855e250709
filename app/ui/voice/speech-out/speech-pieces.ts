// A reply is spoken in pieces: the first is heard while the next is made.

const longestClause = 90;
const longestPiece = 400;
const earliestCut = 200;
/** A shorter piece does not stand alone. */
const shortestPiece = 24;

export function speechPieces(text: string): string[] {
  const sentences = text.split(/(?<=[.!?…])\s+|[\r\n]+/).map((sentence) => sentence.trim());
  const pieces: string[] = [];
  let carried = '';
  for (const sentence of sentences.filter(Boolean)) {
    carried = joined(carried, sentence);
    if (carried.length < shortestPiece) continue;
    pieces.push(...clauses(carried).flatMap(cutLong));
    carried = '';
  }
  return carried ? [...pieces, carried] : pieces;
}

function clauses(text: string): string[] {
  if (text.length <= longestClause) return [text];
  const pieces: string[] = [];
  let open = '';
  for (const clause of text.split(/(?<=[,;:])\s+/)) {
    const longer = joined(open, clause);
    if (open.length >= shortestPiece && longer.length > longestClause) {
      pieces.push(open);
      open = clause;
    } else open = longer;
  }
  const before = open.length < shortestPiece ? pieces.pop() : undefined;
  return [...pieces, joined(before ?? '', open)];
}

function cutLong(text: string): string[] {
  if (text.length <= longestPiece) return [text];
  const space = text.lastIndexOf(' ', longestPiece);
  const at = space > earliestCut ? space : longestPiece;
  return [text.slice(0, at).trim(), ...cutLong(text.slice(at).trim())];
}

function joined(first: string, second: string): string {
  return first ? `${first} ${second}` : second;
}
