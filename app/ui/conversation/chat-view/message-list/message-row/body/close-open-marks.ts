/** Closes what the last paragraph of a text still being written has left open, and hides a half-written link. */
export function closeOpenMarks(text: string): string {
  const paragraph = text.slice(text.lastIndexOf('\n\n') + 1);
  const isOpen = (within: string, mark: string) => within.split(mark).length % 2 === 0;
  const inCode = isOpen(paragraph, '`');
  const halfLink = inCode ? '' : (/!?\[[^[\]]*\]\([^)\s]*$/.exec(paragraph)?.[0] ?? '');
  const cut = (whole: string) => whole.slice(0, whole.length - halfLink.length);
  const prose = cut(paragraph).replace(/`[^`]*(?:`|$)/g, '');
  const closers = ['**', '~~'].filter((mark) => isOpen(prose, mark)).join('');
  // A closing mark counts only right after a word.
  return inCode ? `${text}\`${closers}` : closers ? cut(text).trimEnd() + closers : cut(text);
}
