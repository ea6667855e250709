/** A browser lays out a text all at once, and beyond these the page stands still for seconds. */
export const layoutLimits = { lines: 20_000, longestLine: 50_000 };

export function textExtent(text: string): { lines: number; longestLine: number } {
  let [lines, longestLine] = [0, 0];
  for (let start = 0; start < text.length; lines++) {
    const found = text.indexOf('\n', start);
    const end = found < 0 ? text.length : found;
    longestLine = Math.max(longestLine, end - start);
    start = end + 1;
  }
  return { lines, longestLine };
}
