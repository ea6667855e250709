export const emojiMax = 16;

/** The emoji that the text begins with; a flag, a keycap or a family counts as one. */
export function firstEmoji(text: string): string | undefined {
  const [first] = new Intl.Segmenter().segment(text.trim());
  const sign = first?.segment ?? '';
  return /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u.test(sign) && sign.length <= emojiMax
    ? sign
    : undefined;
}
