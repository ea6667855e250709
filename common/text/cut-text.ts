/** At most `max` UTF-16 units, the closing "…" among them; never half a surrogate pair. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text;
  return max < 1 ? '' : `${firstChars(text, max - 1)}…`;
}

/** The same, with no blank before the ellipsis. */
export function cutTrimmed(text: string, max: number): string {
  return text.length > max ? `${firstChars(text, max - 1).trimEnd()}…` : text;
}

/** A cut without a mark; never half a surrogate pair. */
export function firstChars(text: string, max: number): string {
  return text.length <= max ? text : text.slice(0, max).replace(/[\ud800-\udbff]$/, '');
}

/** The end of a text; never half a surrogate pair. */
export function lastChars(text: string, max: number): string {
  return text.length <= max ? text : text.slice(-max).replace(/^[\udc00-\udfff]/, '');
}

/** Somebody else's cut may have left half a surrogate pair. */
export function wholeChars(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\ufffd');
}

/** Every run of white space as one blank, none at the ends. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

export function firstLine(text: string): string {
  return text.replace(/\r?\n.*/s, '');
}

/** "1 task", "2 tasks". */
export function countOf(count: number, one: string, many = `${one}s`): string {
  return `${count} ${count === 1 ? one : many}`;
}

/** Somebody's words inside one of our lines: without line breaks they cannot open a line or a section of their own. */
export function brief(text: string, max: number): string {
  return cutText(oneLine(text), max);
}

export function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** One line without control characters, for a text from a file that strangers may have written. */
export function cleanLine(text: string): string {
  return oneLine(text.replace(/[\u0000-\u001f\u007f]/g, ' '));
}

/** The start and the end of a long output, which say the most. */
export function clipMiddle(text: string, max = 64_000): string {
  if (text.length <= max) return text;
  const tail = lastChars(text, Math.floor(max / 4));
  const head = firstChars(text, max - Math.floor(max / 4) - 40);
  return `${head}\n[… ${text.length - head.length - tail.length} characters cut …]\n${tail}`;
}
