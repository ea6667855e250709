export interface SpeechToken {
  word: string;
  /** A mark or a dash follows it. */
  mark: boolean;
  /** The mark ends a sentence. */
  end: boolean;
}

/** A word may go on after an apostrophe or a hyphen: "don't", "hör-auf". */
const word = /[\p{L}\p{N}]+(?:['’-][\p{L}\p{N}]+)*/gu;

export function speechTokens(text: string): SpeechToken[] {
  const plain = text.normalize('NFC');
  const found = [...plain.matchAll(word)];
  return found.map((match, at) => {
    const after = plain.slice(match.index + match[0].length, found[at + 1]?.index);
    return {
      word: match[0].toLowerCase().replaceAll('’', "'"),
      mark: /[,.!?;:…–—]|\s-+(?:\s|$)/.test(after),
      end: /[.!?…]/.test(after),
    };
  });
}

export function phraseWords(text: string): string[] {
  return speechTokens(text).map((token) => token.word);
}
