/** "12 characters too long", for a text that its place doesn't take whole. Nobody cuts what people write. */
export function tooLongText(text: string, maxChars = Infinity): string {
  const extra = text.length - maxChars;
  return extra > 0 ? `${extra.toLocaleString('en')} ${extra === 1 ? 'character' : 'characters'} too long` : '';
}
