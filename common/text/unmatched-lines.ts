/** The lines that the others lack; each of theirs answers for one. */
export function unmatchedLines<Line extends string>(lines: readonly Line[], others: readonly string[]): Line[] {
  const left = new Map<string, number>();
  for (const line of others) left.set(line, (left.get(line) ?? 0) + 1);
  return lines.filter((line) => {
    const count = left.get(line) ?? 0;
    if (count > 0) left.set(line, count - 1);
    return count === 0;
  });
}
