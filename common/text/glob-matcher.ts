/**
 * Tests whole texts, letter by letter; each "*" stands for any characters. No regular expression: one with many stars
 * from outside could run for ever.
 */
export function globMatcher(match: string): (text: string) => boolean {
  const [head = '', ...middle] = match.split('*');
  const tail = middle.pop();
  if (tail === undefined) return (text) => text === head;
  return (text) => {
    if (!text.startsWith(head)) return false;
    let from = head.length;
    for (const piece of middle) {
      const at = text.indexOf(piece, from);
      if (at < 0) return false;
      from = at + piece.length;
    }
    return text.length - tail.length >= from && text.endsWith(tail);
  };
}
