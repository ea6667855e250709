/** The form in which file contents are compared: no byte-order mark, LF line ends, no trailing white space. */
export function normalizeText(text: string): string {
  return text
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .trimEnd();
}

/** Whether saving `next`, edited from `base`, would write over a change that somebody else made meanwhile. */
export function isConflict(current: string, base: string, next: string): boolean {
  const now = normalizeText(current);
  return now !== normalizeText(base) && now !== normalizeText(next);
}
