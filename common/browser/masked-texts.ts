/** Those that `mask` changes. Most pages show none, so it looks at all of them first. */
export function maskedTexts(texts: readonly string[], mask: (text: string) => string): string[] {
  const all = texts.join('\n');
  return mask(all) === all ? [] : texts.filter((text) => mask(text) !== text);
}
