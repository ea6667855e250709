/** For a message, an answer or a task that has more files than it takes. */
export function tooManyFiles(what: string, count: number, max: number): string {
  return count > max ? `${what} can carry ${max} files. Remove ${count - max} to send it.` : '';
}

/** "12 characters too long", for a text that its place doesn't take whole. Nobody cuts what people write. */
export function tooLongText(text: string, maxChars = Infinity): string {
  const extra = text.length - maxChars;
  return extra > 0 ? `${extra.toLocaleString('en')} ${extra === 1 ? 'character' : 'characters'} too long` : '';
}
