export const longestWord = 80;
const mostWords = 1000;

/** A word that is learned again moves to the end, in its new form. */
export function mergeWords(words: readonly string[], added: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const word of added.map(clean)) {
    const key = word.toLowerCase();
    if (word && word.length <= longestWord && !kept.has(key)) kept.set(key, word);
  }
  const others = words.filter((word) => !kept.has(clean(word).toLowerCase()));
  return [...others, ...kept.values()].slice(-mostWords);
}

function clean(word: string): string {
  return word.replace(/[\s\u0000-\u001f]+/g, ' ').trim();
}
