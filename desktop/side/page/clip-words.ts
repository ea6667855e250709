/** One line of at most so many letters. Runs in the page. */
export function clipWords(text: unknown, most: number): string {
  const line = String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > most ? `${line.slice(0, most - 1)}…` : line;
}
